/** Whether a URL's host is the domain itself or one of its subdomains; false for an invalid URL. */
export function belongsToDomain(url: string, domain: string): boolean {
  if (!URL.canParse(url)) return false
  const host = new URL(url).hostname.toLowerCase()
  return host === domain || host.endsWith(`.${domain}`)
}
