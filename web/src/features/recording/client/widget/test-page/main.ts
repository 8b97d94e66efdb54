/*
 * Runs the widget on a test page. Query parameters choose the service's address and the
 * orientation, the widget's events are written to the `events` element with the newest on top, and
 * the `start` button begins a session for a sample patient under a fresh id.
 */
import { randomSessionId } from '@common/session-id.ts'
import { settings } from '@/core/settings'
import { getInstance, type WidgetCallbacks } from '../..'

const query = new URLSearchParams(location.search)
const service = query.get('service') ?? 'http://127.0.0.1:4810'
// Replaces the hosts of the same environment that the client below is created with.
Object.assign(settings.hosts.DEV, { api: service, doctorProfiles: service })

const events = document.getElementById('events')!
/**
 * `show('onError')` returns the callback that logs events under that name. The JSON is cut to 200
 * characters, as a processed session can be long.
 */
const show =
  (name: string) =>
  (event: object): void =>
    events.prepend(`${new Date().toLocaleTimeString()} ${name} ${JSON.stringify(event).slice(0, 200)}\n`)
/**
 * `satisfies` makes the compiler reject a name that `WidgetCallbacks` doesn't have.
 */
const names = [
  'onRecordingStart',
  'onRecordingPause',
  'onRecordingResume',
  'onRecordingStop',
  'onProcessingStart',
  'onProcessingComplete',
  'onWidgetClose',
  'onError',
] satisfies (keyof WidgetCallbacks)[]

const client = getInstance({
  env: 'DEV',
  quorvelConfig: { baseUrl: `${service}/voice/v1`, useWorker: false },
  widget: {
    enabled: true,
    orientation: query.get('orientation') === 'vertical' ? 'vertical' : 'horizontal',
    callbacks: Object.fromEntries(names.map((name) => [name, show(name)])),
    sessionDefaults: {
      output_format_template: [{ template_id: '9d9675c6-b29b-424a-abac-99ddd3b8909c' }],
      mode: 'consultation',
      input_language: ['en-IN'],
      model_type: 'pro',
    },
  },
})
// The client starts without a token, as in the application.
client.registerCallback('onTokenRequired', () => 'token')
// The waveform animates even without audio.
client.registerCallback('onAudioEvent', (event) => {
  if (event.type === 'user_speech') show(event.type)(event.data)
})

document.getElementById('start')!.addEventListener('click', () => {
  void client.startForPatient({
    txn_id: randomSessionId(),
    patient_details: { username: 'Ravi Sample', age: 46, biologicalSex: 'M' },
  })
})
