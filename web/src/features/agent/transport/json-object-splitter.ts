const QUOTE = 0x22
const BACKSLASH = 0x5c
const OPEN_BRACE = 0x7b
const CLOSE_BRACE = 0x7d

/**
 * Splits a text stream into its top-level JSON objects by matching braces. Anything between them, such as
 * "data:" prefixes, is dropped. The scanner's state is kept between reads, so each character is scanned once.
 */
export class JsonObjectSplitter {
  private unfinished = ''
  private depth = 0
  private inString = false
  private escaped = false

  /** Takes the next piece of text, and returns the objects that it completes, unparsed. */
  extractJsonObjects(text: string): string[] {
    const objects: string[] = []
    let start = 0
    while (start < text.length) {
      if (this.depth === 0) start = text.indexOf('{', start)
      if (start < 0) break
      const end = this.findObjectEnd(text, start)
      if (end < 0) {
        this.unfinished += text.slice(start)
        break
      }
      objects.push(this.unfinished + text.slice(start, end + 1))
      this.unfinished = ''
      start = end + 1
    }
    return objects
  }

  private findObjectEnd(text: string, from: number): number {
    for (let i = from; i < text.length; i++) {
      const char = text.charCodeAt(i)
      if (this.escaped) this.escaped = false
      else if (char === QUOTE) this.inString = !this.inString
      else if (this.inString) this.escaped = char === BACKSLASH
      else if (char === OPEN_BRACE) this.depth++
      else if (char === CLOSE_BRACE && --this.depth === 0) return i
    }
    return -1
  }
}
