import { addLocalDataCleaner } from '@/core/request'
import { resetRecordsClient } from './reset-records-client'

addLocalDataCleaner(resetRecordsClient)

export { resetRecordsClient }
