export { resetRecordsClient } from './reset-records-client'
