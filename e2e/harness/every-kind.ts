import { everyKindSections } from '@services/sample/every-kind-note.ts'

/** The note agent's answer to a run that writes a section of every kind, for `services.fail({ body })`. */
export const everyKindRun = (document_id?: string) =>
  [
    { type: 'RUN_STARTED' },
    { type: 'STATE_SNAPSHOT', snapshot: { document_id, sections: everyKindSections } },
    { type: 'RUN_FINISHED' },
  ]
    .map((event) => `data: ${JSON.stringify(event)}\n\n`)
    .join('')
