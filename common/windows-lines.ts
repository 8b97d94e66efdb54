/** Text as Windows programs expect it on the clipboard. Many show the lines of any other text as one. */
export const withWindowsLines = (text: string) => text.replace(/\r?\n/g, '\r\n')
