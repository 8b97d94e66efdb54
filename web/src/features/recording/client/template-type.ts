/** The kinds of templates that the service knows. */
export const TemplateType = {
  NALVO_EMR: 'nalvo_emr_template',
  CLINICAL_NOTES: 'clinical_notes_template',
  TRANSCRIPT: 'transcript_template',
  NALVO_EMR_TO_FHIR: 'nalvo_emr_to_fhir_template',
  NIC: 'nic_template',
} as const
export type TemplateType = (typeof TemplateType)[keyof typeof TemplateType]
