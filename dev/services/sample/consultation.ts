// One made-up consultation. Its transcript, its notes and its medicines all tell the same story.

export const conversation = [
  ['Doctor', 'Good morning. What brings you in today?'],
  ['Patient', 'I have had a dry cough for five days, and a fever since the day before yesterday.'],
  ['Doctor', 'How high did the fever go?'],
  ['Patient', 'It was 101 last night. It came down after a paracetamol.'],
  ['Doctor', 'Any breathlessness, chest pain, or blood when you cough?'],
  ['Patient', 'No, none of that. But my throat hurts, and I feel tired.'],
  ['Doctor', 'Do you take any medicine every day? Are you allergic to anything?'],
  [
    'Patient',
    'Amlodipine, 5 milligrams every morning, for my blood pressure. Amoxicillin once gave me a rash.',
  ],
  [
    'Doctor',
    'Let me examine you. Temperature 100.4, pulse 88, blood pressure 132 over 84, oxygen 98 percent. ' +
      'Your throat is red, there is no pus on the tonsils, and your chest is clear.',
  ],
  [
    'Doctor',
    'This is a viral infection of the upper airways, so you do not need an antibiotic. Take paracetamol ' +
      '650 milligrams for the fever, up to three times a day after food, for three days. Go on with the amlodipine.',
  ],
  ['Doctor', 'Gargle with warm salt water, drink plenty, and rest.'],
  ['Patient', 'When should I come back?'],
  ['Doctor', 'In three days if the fever goes on, and at once if you get breathless or have chest pain.'],
  ['Patient', 'Thank you, doctor.'],
] as const

/**
 * One line for each turn of the conversation. `transcriptOfChunk` counts lines as turns, so no
 * text above may contain a line break.
 */
export const transcript = conversation.map(([speaker, text]) => `${speaker}: ${text}`).join('\n')

/** The part of the transcript that belongs to chunk `number` of `count`. */
export function transcriptOfChunk(number: number, count: number): string {
  // `number` starts at 1 and `count` must be at least 1. Each chunk starts where the one before it
  // ended, because both bounds use the same formula, so the chunks joined in order give the whole
  // transcript without gaps or repeats. The 14 turns in 3 chunks split at 4 and 9, which makes 4,
  // 5 and 5 turns.
  const start = Math.floor(((number - 1) * conversation.length) / count)
  // For the last chunk this is exactly the number of turns, so rounding down loses nothing at the
  // end. With more chunks than turns, some chunks are empty: of 28, the first runs from 0 to 0 and
  // gives an empty string.
  const end = Math.floor((number * conversation.length) / count)
  return transcript.split('\n').slice(start, end).join('\n')
}

/** The content of the notes, by section. */
export const findings: Record<string, string> = {
  complaints:
    '- Dry cough for 5 days\n- Fever for 2 days, up to 101 °F, better after paracetamol\n- Sore throat, tiredness',
  history: '- Hypertension\n- No breathlessness, chest pain or blood in the sputum',
  allergies: '- Amoxicillin: rash',
  'current-medication': '- Amlodipine 5 mg, once a day in the morning',
  examination:
    '- Temperature 100.4 °F, pulse 88/min, blood pressure 132/84 mmHg, SpO2 98 %\n' +
    '- Throat red, no pus on the tonsils\n- Chest clear',
  diagnosis: '- Viral upper respiratory tract infection',
  prescription:
    '- Paracetamol 650 mg, up to 3 times a day after food, for fever, for 3 days\n- Go on with amlodipine 5 mg',
  advice: '- Gargle with warm salt water\n- Drink plenty, and rest',
  'follow-up': '- In 3 days if the fever goes on\n- At once with breathlessness or chest pain',
}

/**
 * The same two medicines as under `prescription` in `findings` and in the doctor's words, so a
 * change to a dose or a duration has to be made in all three places. `duration` is free text: the
 * amlodipine has no end, so it says "go on" where the paracetamol has a number of days.
 */
export const suggestedMedications = [
  { name: 'Paracetamol 650 mg tablet', frequency: 'up to 3 times a day after food', duration: '3 days' },
  { name: 'Amlodipine 5 mg tablet', frequency: 'once a day in the morning', duration: 'go on' },
]

/** What the partner agent knows of the patient before the visit. */
export const agentSummary = [
  '- Booked for cough and fever',
  '- Takes amlodipine 5 mg for hypertension',
  '- Had a rash from amoxicillin',
].join('\n')
