/** True for a whole page. A proxy or a Wi-Fi login answers with one, often with status 200, in place of the service. */
export const isHtmlPage = (text: string) => /^\s*<(!doctype html|html)\b/i.test(text)
