/**
 * Tells the agent, as JSON Schema, what show_media_card takes and returns. The helper makes a
 * string property from its description, and action narrows one with an enum.
 */
const text = (description: string) => ({ type: 'string', description })

/**
 * That a download needs a link is said here only in words; parseMediaCardArgs enforces it. A field
 * added here needs a rule there as well.
 */
export const MEDIA_CARD_SCHEMAS = {
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['title'],
    properties: {
      title: text('The card heading, a few words, e.g. Discharge summary.'),
      description: text('One short line about what the card holds.'),
      banner_text: text('A short highlighted label, e.g. PDF ready.'),
      tags_text: text('A small grey line under the description, e.g. the note name.'),
      action: { ...text('download adds a Download button for the file in link.'), enum: ['download'] },
      link: text(
        'With action download: the link from generate_pdf, unchanged. Without action: an https image shown as a small picture.',
      ),
    },
  },
  outputSchema: {
    type: 'object',
    required: ['shown'],
    properties: { shown: { type: 'boolean', description: 'The card is in the chat under your reply.' } },
  },
}
