/** The built-in session options, used when the service offers none. */
import { ModelType } from '@/core/enums'
import type { DescribedOption, NamedOption, TemplateOption } from '@/core/store'

const named = (names: Record<string, string>): readonly NamedOption[] =>
  Object.entries(names).map(([id, name]) => ({ id, name }))

const INDIAN_LANGUAGES = {
  hi: 'Hindi',
  gu: 'Gujarati',
  kn: 'Kannada',
  ml: 'Malayalam',
  ta: 'Tamil',
  te: 'Telugu',
  bn: 'Bengali',
  mr: 'Marathi',
  pa: 'Punjabi',
}

/** Languages of a consultation. The first two are the defaults inside and outside India. */
export const INPUT_LANGUAGES = named({
  'en-IN': 'English (India)',
  'en-US': 'English (United States)',
  ...INDIAN_LANGUAGES,
  as: 'Assamese',
  auto_detect: 'Auto Detect Language',
})

/** Languages of transcripts and outputs; "raw" is the one that was spoken. */
export const OUTPUT_LANGUAGES = named({
  raw: 'Original',
  eng: 'English',
  ...INDIAN_LANGUAGES,
})

export const CONSULTATION_MODES: readonly DescribedOption[] = [
  {
    id: 'consultation',
    name: 'Consultation',
    desc: 'Nalvo Scribe will listen to your conversation and create clinical notes',
  },
  {
    id: 'dictation',
    name: 'Dictation',
    desc: 'Dictate your notes to Nalvo Scribe and create clinical notes',
  },
]

export const MODEL_TYPES: readonly DescribedOption[] = [
  {
    id: ModelType.PRO,
    name: 'Pro',
    desc: 'Our best model, built for maximum accuracy, may take a little longer.',
  },
  { id: ModelType.LITE, name: 'Lite', desc: 'Lightweight, faster results with balanced accuracy.' },
]

/** The first one is the fallback output template. */
export const DEFAULT_TEMPLATES: readonly [TemplateOption, ...TemplateOption[]] = [
  { id: '9d9675c6-b29b-424a-abac-99ddd3b8909c', name: 'Clinical Notes', template_type: 'custom' },
]
