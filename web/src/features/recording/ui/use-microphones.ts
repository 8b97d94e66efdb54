import { useCallback, useEffect, useState } from 'react'
import { usePlatform, type AudioInput } from '@/core/platform'
import { useAppStore } from '@/core/store'
import { chosenMicrophone } from '../engine'

/** The microphone that stands in for an unplugged one. */
let substitute: { microphone: AudioInput; chosen: AudioInput | null } | null = null

/**
 * The live list of microphones. Until access is granted they have no names, and `readable` is false. One is
 * always selected: while the chosen one is unplugged, the first takes over.
 */
export function useMicrophones() {
  const { audioCapture } = usePlatform()
  const [inputs, setInputs] = useState<AudioInput[]>([])
  const [readable, setReadable] = useState<boolean | null>(null)

  const update = useCallback(async () => {
    try {
      const found = await audioCapture.enumerateInputs()
      const isReadable = found.some(({ label }) => label !== '')
      setReadable(isReadable)
      if (!isReadable) return
      const choices = found.filter(({ deviceId }) => deviceId !== '' && deviceId !== 'default')
      setInputs(choices)
      const { selectedMicrophone: selected, setSelectedMicrophone } = useAppStore.getState()
      const chosen = substitute?.microphone === selected ? substitute.chosen : chosenMicrophone()
      const isConnected = (input: AudioInput | null) =>
        choices.some(({ deviceId }) => deviceId === input?.deviceId)
      const next = [chosen, selected].find(isConnected) ?? choices[0]
      if (!next || next === selected) return
      setSelectedMicrophone(next)
      substitute = next === chosen ? null : { microphone: next, chosen }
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

  return { inputs, readable, reveal }
}
