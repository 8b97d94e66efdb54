export { resetRecordsClient } from './reset-records-client'
export { sendPendingRecords } from './send-pending-records'
