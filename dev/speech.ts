import { execFileSync } from 'node:child_process'

/** A consultation of about 45 seconds, the doctor's and the patient's lines alternating. */
const lines = [
  'Good morning. Please take a seat. What brings you in today?',
  'Good morning, doctor. I have had a sore throat and a cough for the last four days.',
  'Any fever with it?',
  'Yes, on the first two days. It was around thirty eight and a half.',
  'Are you taking any medicine at the moment?',
  'Only paracetamol, twice a day.',
  'All right. Let me have a look at your throat. It is a little red, and the glands are not swollen.',
  'I will give you something for the cough. Take one tablet after breakfast, for five days.',
  'Thank you, doctor. Shall I come back?',
  'Only if the fever returns, or if it is not better after one week.',
]

/** Writes spoken audio, for Chromium's fake microphone and for measurements. */
export function writeSpeech(file: string): void {
  const voices = ['en-gb', 'en-us']
  const text = lines
    .map((line, i) => `<voice name="${voices[i % 2]}">${line}</voice><break time="800ms"/>`)
    .join('')
  execFileSync('espeak-ng', ['-m', '-s', '165', '-w', file, `<speak>${text}</speak>`])
}
