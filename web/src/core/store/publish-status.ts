import type { PublishState, SessionDocument } from './session-types'

/** States of a note's `emr_webhook` that only this program knows, beside the service's "success" and "unpublished". */
export const LOCAL_PUBLISH_STATUS = {
  /** The note has changed, and the service has not yet confirmed that the published version is withdrawn. */
  outdated: 'outdated',
  /** The note was sent, but the answer is missing. */
  unconfirmed: 'unconfirmed',
  /** The patient was linked or corrected since the publish. The published version stays until the next one. */
  earlierPatientDetails: 'earlier_patient_details',
} as const

const KNOWN_ONLY_HERE: (string | undefined)[] = Object.values(LOCAL_PUBLISH_STATUS)

/** Whether the service could not tell this state again. */
export const isKnownOnlyHere = (publish: PublishState | undefined) =>
  KNOWN_ONLY_HERE.includes(publish?.emr_webhook?.status)

/** Whether the medical record holds a version of the note, or may hold one. The next edit must withdraw it. */
export const mayBeInRecord = (publish: PublishState | undefined) =>
  publish?.emr_webhook?.status === 'success' || isKnownOnlyHere(publish)

/** Also true if the note was edited after its publish. */
export const hasBeenPublished = ({ publish }: Pick<SessionDocument, 'publish'>) =>
  !!publish.emr_webhook?.status

/**
 * What holds for a note when the service's answer arrives. It may still be working on a publish whose answer is
 * missing.
 */
export function latestPublishState(served: PublishState, known: PublishState): PublishState {
  const [servedStatus, knownStatus] = [served.emr_webhook?.status, known.emr_webhook?.status]
  if (servedStatus === 'success')
    return knownStatus === LOCAL_PUBLISH_STATUS.earlierPatientDetails ? known : served
  return knownStatus === LOCAL_PUBLISH_STATUS.unconfirmed || (!servedStatus && knownStatus) ? known : served
}
