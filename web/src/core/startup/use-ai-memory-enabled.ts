/*
 * Reads the AI memory setting; anything but `true` counts as off.
 */
import { useAppStore } from '../store'

export const useAiMemoryEnabled = () => useAppStore((state) => state.appConfig.ai_memory_enabled === true)
