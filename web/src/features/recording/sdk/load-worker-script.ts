/** The encoding worker, a file that is served with the pages. */
const workerScriptPath = '/scribe-sdk-worker.js'

/**
 * Returns a URL to create the shared worker from. The worker receives audio and tokens, so an external script
 * needs the integrity hash of a pinned version, such as "sha384-…".
 */
export async function loadWorkerScript(url = workerScriptPath, integrity = ''): Promise<string> {
  const isOwn = new URL(url, location.href).origin === location.origin
  if (!isOwn && !/^sha(256|384|512)-[\w+/-]+=*$/.test(integrity))
    throw new Error(`Failed to fetch worker script: ${url} is not the application's own and has no digest`)
  const response = await fetch(url, { integrity })
  if (!response.ok)
    throw new Error(`Failed to fetch worker script: ${response.status} ${response.statusText}`)
  return URL.createObjectURL(new Blob([await response.text()], { type: 'application/javascript' }))
}
