/**
 * Text as Windows programs expect it on the clipboard. Many practice programs show the lines of any other text as one:
 * "5 mg" above "10 days" becomes "5 mg10 days".
 */
export const withWindowsLines = (text: string) => text.replace(/\r?\n/g, '\r\n')
