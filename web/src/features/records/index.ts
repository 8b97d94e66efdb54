import { localDataCleared } from '@/core/request'
import { clearCachedRecords } from './clear-cached-records'

localDataCleared.add((workspaceId) => {
  clearCachedRecords(workspaceId).catch((error: unknown) =>
    console.error('Clearing the cached medical records failed:', error),
  )
})
