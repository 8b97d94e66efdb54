/*
 * Asks the voice service for suggestions: doctors by name, and medicines with their dosing from
 * the doctor's memory. Both functions build a request for `callCatalogue` and reduce the answer to
 * the lists or records that callers use. Neither keeps any state.
 */
import { getApiHost } from '@/core/hosts'
import { callCatalogue } from './call'
import { recordOf, recordsOf } from '@common/outside-data.ts'

/**
 * An empty `specialization` is sent as undefined, the same as a missing one.
 */
export function suggestDoctors(request: {
  name: string
  specialization?: string
  signal?: AbortSignal | undefined
}) {
  return callCatalogue({
    url: `${getApiHost()}/voice/api/v1/doctors/suggest`,
    query: { name: request.name, specialization: request.specialization || undefined },
    init: { signal: request.signal ?? null },
    read: (body) => recordsOf(recordOf(body).doctors),
    failureText: 'Failed to search doctors',
    component: 'voice',
    extra: { action: 'doctors_suggest', query: request.name },
  })
}

interface MemoryRequest {
  conceptType: 'medication'
  /** The medicine whose usual dosing is wanted. */
  id?: string
  /** The medicines that the note already has. */
  contextIds?: string[]
  /**
   * An empty list is treated like a missing one. Both become undefined, and `JSON.stringify`
   * leaves out such keys, so the service gets no empty `diagnosis_ids` or `context_ids`.
   */
  diagnosisIds?: string[]
  signal?: AbortSignal
}

/** From the doctor's own past prescriptions: `sig` is the usual dosing, `medications` what usually goes with it. */
export function suggestFromMemory({ conceptType, id, contextIds, diagnosisIds, signal }: MemoryRequest) {
  return callCatalogue({
    url: `${getApiHost()}/voice/api/v1/memory/suggest`,
    init: {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        concept_type: conceptType,
        id: id || undefined,
        context_ids: contextIds?.length ? contextIds : undefined,
        diagnosis_ids: diagnosisIds?.length ? diagnosisIds : undefined,
      }),
      signal: signal ?? null,
    },
    // The two parts are read independently, so an answer with only one of them is still of use.
    read: (body) => ({
      sig: recordOf(recordOf(body).sig),
      medications: recordsOf(recordOf(body).medications),
    }),
    failureText: 'Failed to fetch memory suggestions',
    component: 'voice_api',
    extra: { action: 'memory_suggest', concept_type: conceptType },
  })
}
