/**
 * Whether the body of a response is a web page. The login page of a Wi-Fi network responds to every request with status
 * 200, so a service that never sends pages has not received such a request.
 */
export const isWebPage = (body: unknown): boolean =>
  typeof body === 'string' && /^\s*<(?:!doctype\s+html|html|head|body|meta|script)\b/i.test(body)
