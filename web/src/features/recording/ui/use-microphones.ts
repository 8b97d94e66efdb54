import { useCallback, useEffect, useState } from 'react'
import { usePlatform, type AudioInput } from '@/core/platform'
import { useAppStore } from '@/core/store'
import { chosenMicrophone } from '../engine'

/**
 * The live list of microphones, and the one that records: the doctor's choice while it is connected, or else the
 * system's default, which comes first. Until access is granted they have no names, and `readable` is false.
 */
export function useMicrophones() {
  const { audioCapture } = usePlatform()
  const [inputs, setInputs] = useState<AudioInput[]>([])
  const [readable, setReadable] = useState<boolean | null>(null)
  const chosenId = useAppStore(() => chosenMicrophone()?.deviceId)

  const update = useCallback(async () => {
    try {
      const found = await audioCapture.enumerateInputs()
      setInputs(found)
      setReadable(found.some(({ label }) => label !== ''))
    } catch (error) {
      console.error('Error enumerating devices:', error)
    }
  }, [audioCapture])

  useEffect(() => {
    const changed = () => void update()
    changed()
    const stops = [audioCapture.onDevicesChanged(changed), audioCapture.onPermissionChange(changed)]
    return () => stops.forEach((stop) => stop())
  }, [audioCapture, update])

  /** Call once access is granted. Some systems expose the names only after a microphone has been opened. */
  const reveal = useCallback(async () => {
    try {
      audioCapture.stop(await audioCapture.start())
    } catch (error) {
      console.error('Error opening the microphone:', error)
    }
    await update()
  }, [audioCapture, update])

  const used = inputs.find(({ deviceId }) => deviceId === chosenId) ?? inputs[0]
  return { inputs, used, readable, reveal }
}
