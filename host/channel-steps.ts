/*
 * Collects the registration of the host's channel handlers as named steps. Calling `channelSteps`
 * registers nothing: it returns closures, and each one registers its channels when it is run, as
 * the test does through `runSteps`. The steps share the modules built beforehand and register on
 * the same `channels` object.
 */
import { doctorIdOf } from './auth/jwt.ts'
import { registerBlobChannels } from './blob-store.ts'
import { registerCommandChannels } from './commands/command-queue.ts'
import type { Reporting } from './contracts.ts'
import type { HostEnvironment } from './environment.ts'
import { registerRecordingChannels } from './media-permissions.ts'
import type { createModules } from './modules.ts'
import { registerNetworkChannel } from './network/request-channel.ts'
import { registerDotnetRuntime } from './preferences/dotnet-runtime.ts'
import { registerSystemAudioPreferences } from './preferences/system-audio-preferences.ts'
import { registerWhatsAppPreferences } from './preferences/whatsapp-preferences.ts'
import { registerPrintChannel } from './printing.ts'
import type { Steps } from './process/steps.ts'
import { registerStatusChannels } from './status/status-channels.ts'
import { registerSystemChannels } from './status/system-channels.ts'
import { registerWebServerChannels } from './web-server.ts'

/** Registers a handler for every channel that the pages call, except those of the updates. */
export function channelSteps(options: {
  environment: HostEnvironment
  reporting: Reporting
  modules: ReturnType<typeof createModules>
}): Steps {
  const { environment, reporting, modules } = options
  const { platform, packaged, version } = environment
  const { auth, autoLaunch, channels, headerProxy, helperPreferences, tokens, webServer, whatsApp } = modules
  return {
    'sign-in channels': () => auth.registerChannels(channels),
    'recording channels': () => registerRecordingChannels(channels, { platform, packaged }),
    'web server channels': () => registerWebServerChannels(channels, webServer),
    'network channels': () => {
      // The spread copies only own properties, so what the network channel needs from `auth` can't
      // be a method on a class prototype. Coming last, it also wins over `environment` and
      // `tokens` if names collide.
      registerNetworkChannel(channels, { environment, tokens, ...auth })
      // The page's patched `fetch` puts an id into a request header and sends the same id here
      // when the request fails or is aborted. The message is one-way, so the page gets no answer.
      channels.on('network:abort', (_page, requestId) => headerProxy.abort(requestId))
    },
    'WhatsApp channels': () => whatsApp.registerChannels(channels),
    'print channel': () => registerPrintChannel(channels, { webServer, reporting }),
    'page storage channels': () => modules.pageStorage.registerChannels(channels),
    'stored audio channels': () => registerBlobChannels(channels, modules.blobs),
    'notification channels': () => modules.notifications.registerChannels(channels),
    'native recordings': () => modules.nativeRecordings.start(channels),
    'system channels': () => registerSystemChannels({ ...modules, version, platform }),
    'preference channels': () => {
      // These registrations run in order within one step, so if one throws, the ones after it
      // don't run.
      helperPreferences.register(channels)
      registerSystemAudioPreferences(channels, modules.storeOf('system-audio-prefs'))
      const store = modules.storeOf('whatsapp-msg-send-prefs')
      registerWhatsAppPreferences({
        channels,
        store,
        whatsApp,
        // A function, not a value: the token is read at each call, so a sign-in after the
        // registration is taken into account. Without an id the result is still a string.
        doctorId: () => doctorIdOf(tokens.getAuthToken()) ?? '',
      })
      autoLaunch.register(channels)
      registerDotnetRuntime(channels, environment)
    },
    'command channels': () => registerCommandChannels(modules),
    'status channels': () => registerStatusChannels({ ...modules, reporting }),
  }
}
