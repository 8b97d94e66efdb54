/** The encoding worker, a file that is served with the pages. */
export const workerScriptPath = '/scribe-sdk-worker.js'

/** Answers an address that a shared worker can be made from. */
export async function loadWorkerScript(url = workerScriptPath): Promise<string> {
  const response = await fetch(url)
  if (!response.ok)
    throw new Error(`Failed to fetch worker script: ${response.status} ${response.statusText}`)
  return URL.createObjectURL(new Blob([await response.text()], { type: 'application/javascript' }))
}
