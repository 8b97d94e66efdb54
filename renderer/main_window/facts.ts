/**
 * Fixed texts about the product, each with a topic, one sentence and a small drawing. Nothing is
 * computed or loaded here: importers share one array, in the order it is written. An icon holds
 * just the inner shapes as markup, so whoever shows it has to supply the surrounding svg element
 * with its view box and stroke, and to insert the string as markup rather than as text.
 */
interface Fact {
  topic: string
  sentence: string
  /** SVG strokes for a 24 x 24 view box. */
  icon: string
}

/**
 * The readonly type stops importers from adding, removing or sorting entries at compile time; it
 * does not freeze the array when the program runs. An entry needs all three fields to pass the
 * type check.
 */
export const facts: readonly Fact[] = [
  {
    topic: 'While you talk',
    sentence: 'The consultation is uploaded in short pieces as it is spoken, not all at once at the end.',
    icon: '<path d="M12 20V9M7.5 13.5 12 9l4.5 4.5M4 4h16"/>',
  },
  {
    topic: 'Pause',
    sentence: 'You can pause a recording at any time and go on in the same session.',
    icon: '<circle cx="12" cy="12" r="9"/><path d="M10 9v6M14 9v6"/>',
  },
  {
    topic: 'Local copies',
    sentence: 'A copy of each recorded piece is kept encrypted on this computer.',
    icon: '<rect x="5" y="11" width="14" height="9" rx="2"/><path d="M8 11V8a4 4 0 0 1 8 0v3"/>',
  },
  {
    topic: 'Video consultations',
    sentence: 'In a video consultation your computer’s sound is recorded together with your microphone.',
    icon: '<rect x="3" y="5" width="18" height="12" rx="2"/><path d="M9 21h6M12 17v4M10 9l4 2-4 2z"/>',
  },
  {
    topic: 'Templates',
    sentence: 'Templates decide which sections your notes have, and you can write your own.',
    icon: '<rect x="4" y="4" width="16" height="16" rx="2"/><path d="M4 10h16M10 10v10"/>',
  },
  {
    topic: 'Your words',
    sentence: 'Every note can be edited before you publish, print or send it.',
    icon: '<path d="m5 19 1-4L16.500 4.500a1.800 1.800 0 0 1 2.500 0l.5.5a1.800 1.800 0 0 1 0 2.500L9 18z"/>',
  },
  {
    topic: 'Languages',
    sentence: 'You choose the languages that are spoken in your consultations.',
    icon: '<path d="M4 5h16v11H11l-4 4v-4H4zM8 9h8M8 12h5"/>',
  },
  {
    topic: 'Shortcut',
    sentence: 'A keyboard shortcut starts and stops a recording while you work in another program.',
    icon: '<rect x="3" y="6" width="18" height="12" rx="2"/><path d="M7 10h.01M12 10h.01M17 10h.01M8 14h8"/>',
  },
  {
    topic: 'Appointments',
    sentence: 'Your next appointments stand in the tray menu, each one click away from its recording.',
    icon: '<rect x="4" y="5" width="16" height="15" rx="2"/><path d="M4 10h16M8 3v4M16 3v4M9 15l2 2 4-4"/>',
  },
]
