export { DEFAULT_PUBLISH_DOCUMENT_TYPE, PUBLISH_DOCUMENT_TYPES, vaultTypeOf } from './document-types'
export { fetchVaultUploadForm, publishNote, type PublishFailure, type PublishResult } from './publish-note'
export type { VaultUploadForm } from './requests'
