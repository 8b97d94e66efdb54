/** Opens the given microphone, or the default one if that device is gone. */
export async function openMicrophone(deviceId?: string | null): Promise<MediaStream> {
  if (!deviceId) return navigator.mediaDevices.getUserMedia({ audio: true })
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: { deviceId: { exact: deviceId } } })
  } catch (error) {
    const missing = ['OverconstrainedError', 'NotFoundError'].includes((error as Error).name)
    if (!missing) throw error
    return navigator.mediaDevices.getUserMedia({ audio: true })
  }
}

export function closeMicrophone(stream: MediaStream | null): void {
  for (const track of stream?.getTracks() ?? []) track.stop()
}
