export { resetRecordsClient } from './reset-records-client'
export { sendPendingRecords, warnOfPendingRecords } from './send-pending-records'
