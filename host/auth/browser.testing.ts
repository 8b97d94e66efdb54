/** Signs in at the provider with plain HTTP requests, as a browser would, up to the redirect back to the app. */
export async function signInByRequests(url: string, form: Record<string, string>): Promise<string> {
  const cookies = new Map<string, string>()
  const visit = async (address: string, init: RequestInit = {}): Promise<string> => {
    const headers = { cookie: [...cookies].map((pair) => pair.join('=')).join('; ') }
    const response = await fetch(address, { ...init, headers, redirect: 'manual' })
    for (const cookie of response.headers.getSetCookie()) {
      const [name = '', value = ''] = cookie.split(';', 1)[0]!.split('=')
      cookies.set(name, value)
    }
    const next = response.headers.get('location')
    if (!next) throw new Error(`${address} answered ${response.status}: ${await response.text()}`)
    return new URL(next, address).href
  }
  const page = await visit(url)
  const back = await visit(page, { method: 'POST', body: new URLSearchParams(form) })
  return visit(back)
}
