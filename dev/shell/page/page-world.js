// The page's own world: publishes what the preload exposes, and asks the host where Electron would.
function pageWorld(toIsolated, toPage, staysVisible) {
  const bridge = link(toIsolated, toPage)

  const freeze = (v) => {
    if (v && typeof v === 'object' && !ArrayBuffer.isView(v)) {
      Object.values(v).forEach(freeze)
      Object.freeze(v)
    }
    return v
  }
  bridge.serve('expose', (key, api) => {
    if (key in globalThis)
      throw new Error('Cannot bind an API on top of an existing property on the window object')
    Object.defineProperty(globalThis, key, { value: freeze(api), enumerable: true })
  })

  // The host decides whether a new window may open, and opens it as one of its own.
  const openWindow = (url, frameName = '', features = '') =>
    void bridge.call('host', ['window-open', new URL(url, document.baseURI).href, frameName, features])
  globalThis.open = (url = 'about:blank', name, features) => {
    openWindow(url, name, features)
    return null
  }
  addEventListener('click', (event) => {
    const anchor = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href)
    if (event.defaultPrevented || anchor?.target !== '_blank') return
    event.preventDefault()
    openWindow(anchor.href)
  })

  if (staysVisible) {
    Object.defineProperty(document, 'hidden', { get: () => false })
    Object.defineProperty(document, 'visibilityState', { get: () => 'visible' })
  }

  // The host answers permission checks, with yes or no only.
  const check = (permission, mediaType) =>
    bridge.call('host-now', ['permission-check', permission, mediaType]) ? 'granted' : 'denied'
  Object.defineProperty(globalThis.Notification ?? {}, 'permission', { get: () => check('notifications') })
  const permissions = globalThis.navigator?.permissions
  const query = permissions?.query.bind(permissions)
  const mediaTypes = { microphone: 'audio', camera: 'video' }
  if (query)
    permissions.query = async (descriptor) => {
      const mediaType = mediaTypes[descriptor.name]
      const get = () => check(mediaType ? 'media' : descriptor.name, mediaType)
      return Object.defineProperty(await query(descriptor), 'state', { get })
    }

  const media = globalThis.navigator?.mediaDevices
  if (!media) return
  const getUserMedia = media.getUserMedia.bind(media)
  const getDisplayMedia = media.getDisplayMedia.bind(media)
  media.getUserMedia = async (constraints) => {
    const wanted = ['audio', 'video'].filter((kind) => constraints?.[kind])
    // The host sets Chromium's own permission, so a refusal is Chromium's own error
    await bridge.call('host', ['permission', 'media', wanted])
    return getUserMedia(constraints)
  }
  media.getDisplayMedia = async (constraints = { video: true }) => {
    await bridge.call('host', ['permission', 'display-capture', []])
    const grant = await bridge.call('host', ['display-media', !!constraints.video, !!constraints.audio])
    if (!grant || (constraints.video && !grant.video))
      throw new DOMException('Permission denied', 'NotAllowedError')
    // Chromium rejects audio-only requests and can't capture system audio here, so the tab's own audio is used
    const stream = await getDisplayMedia({
      video: true,
      audio: { suppressLocalAudioPlayback: false },
      preferCurrentTab: true,
    })
    const drop = (track) => {
      track.stop()
      stream.removeTrack(track)
    }
    if (!grant.video) stream.getVideoTracks().forEach(drop)
    if (!grant.audio) stream.getAudioTracks().forEach(drop)
    return stream
  }
}
