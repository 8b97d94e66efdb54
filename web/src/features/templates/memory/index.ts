export { MemoryDialog } from './memory-dialog'
