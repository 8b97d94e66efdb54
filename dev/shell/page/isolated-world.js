// The preload's world: ipcRenderer and contextBridge, then the preload itself.
function isolatedWorld(toPage, toIsolated, send, info, preload) {
  const bridge = link(toPage, toIsolated)

  const toBase64 = (bytes) => {
    let text = ''
    for (let i = 0; i < bytes.length; i += 32768) text += String.fromCharCode(...bytes.subarray(i, i + 32768))
    return btoa(text)
  }
  const encode = (value) =>
    JSON.stringify(value, function (key, plain) {
      const raw = this[key]
      if (raw === undefined) return { $: 'u' }
      if (raw instanceof Date) return { $: 'd', v: +raw }
      if (raw instanceof ArrayBuffer) return { $: 'b', v: toBase64(new Uint8Array(raw)) }
      if (ArrayBuffer.isView(raw))
        return { $: 'b', v: toBase64(new Uint8Array(raw.buffer, raw.byteOffset, raw.byteLength)) }
      if (typeof raw === 'function') throw new Error('An object could not be cloned.')
      return plain
    })
  const decode = (text) =>
    JSON.parse(text, (_, x) => {
      if (x?.$ === 'u') return undefined
      if (x?.$ === 'd') return new Date(x.v)
      if (x?.$ === 'b') return Uint8Array.from(atob(x.v), (c) => c.charCodeAt(0))
      return x
    })

  const listeners = new Map()
  const replies = new Map()
  let nextId = 1
  const post = (kind, channel, args, id) => send(encode({ kind, channel, args, id }))
  const ask = (kind, channel, args) =>
    new Promise((resolve, reject) => {
      const id = nextId++
      replies.set(id, { resolve, reject })
      post(kind, channel, args, id)
    })
  // Synchronous: the host responds while this script is paused at the debugger statement, which no page policy can
  // block.
  const askNow = (kind, channel, args) => {
    // oxlint-disable-next-line no-unused-vars -- read by the host
    const shellRequest = encode({ kind, channel, args })
    let shellReply
    // oxlint-disable-next-line no-debugger
    debugger
    const got = shellReply ? decode(shellReply) : { error: 'the host did not answer' }
    if (got.error) throw new Error(got.error)
    return got.value
  }

  const listen = (channel, fn, once) => {
    if (!listeners.has(channel)) listeners.set(channel, [])
    listeners.get(channel).push({ fn, once })
    return ipcRenderer
  }
  const ipcRenderer = {
    send: (channel, ...args) => post('send', channel, args),
    invoke: (channel, ...args) => ask('invoke', channel, args),
    sendSync: (channel, ...args) => askNow('sync', channel, args),
    on: (channel, fn) => listen(channel, fn, false),
    once: (channel, fn) => listen(channel, fn, true),
    removeListener: (channel, fn) => {
      const rest = (listeners.get(channel) ?? []).filter((l) => l.fn !== fn)
      listeners.set(channel, rest)
      return ipcRenderer
    },
    removeAllListeners: (channel) => {
      listeners.delete(channel)
      return ipcRenderer
    },
  }
  ipcRenderer.addListener = ipcRenderer.on
  ipcRenderer.off = ipcRenderer.removeListener

  globalThis.__deliver = (text) => {
    const message = decode(text)
    if (message.id) {
      const waiting = replies.get(message.id)
      replies.delete(message.id)
      if (message.error) waiting?.reject(new Error(message.error))
      else waiting?.resolve(message.value)
      return
    }
    for (const listener of Array.from(listeners.get(message.channel) ?? [])) {
      if (listener.once) ipcRenderer.removeListener(message.channel, listener.fn)
      try {
        listener.fn({ sender: ipcRenderer, ports: [] }, ...message.args)
      } catch (error) {
        console.error(error)
      }
    }
  }
  bridge.serve('host', (what, ...args) => ask('host', what, args))
  bridge.serve('host-now', (what, ...args) => askNow('host', what, args))
  if (globalThis !== globalThis.top) return // as in Electron, frames within the page get no preload

  // Forward the window events that only the page can see to the host.
  for (const name of ['focus', 'blur', 'resize'])
    addEventListener(name, (event) => {
      if (event.target === globalThis) post('window', name, [])
    })
  addEventListener(
    'visibilitychange',
    (event) => {
      post('window', 'visibility', [])
      // As in Electron, the page is not told
      if (info.staysVisible) event.stopImmediatePropagation()
    },
    { capture: true },
  )

  // Unloading. When the user closes the window, always trigger the dialog (which only the host sees), so that the host
  // can cancel the close. On a navigation, trigger it only if the page itself blocks unloading.
  let leaving = false
  globalThis.__leave = () => {
    leaving = true
    setTimeout(() => (leaving = false), 1000)
  }
  globalThis.navigation?.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null) return
    if (!leaving && event.cancelable && askNow('navigate', event.destination.url, []) === false) {
      event.preventDefault()
      return
    }
    globalThis.__leave()
  })
  addEventListener('beforeunload', (event) => {
    // Only the host knows about navigations that the browser starts, such as a reload by keyboard
    if (event.isTrusted && !leaving && !askNow('navigating', '', [])) event.preventDefault()
  })
  /** Whether the page's own handlers would block unloading. */
  globalThis.__asksToStay = () => {
    const event = document.createEvent('BeforeUnloadEvent')
    event.initEvent('beforeunload', false, true)
    dispatchEvent(event)
    return event.defaultPrevented || !!event.returnValue
  }

  if (!preload) return
  const electron = {
    ipcRenderer,
    contextBridge: { exposeInMainWorld: (key, api) => void bridge.call('expose', [key, api]) },
  }
  const require = (name) => {
    if (name === 'electron' || name === 'electron/renderer') return electron
    throw new Error('module not found: ' + name)
  }
  const module = { exports: {} }
  preload(require, module, module.exports, {
    ...info,
    sandboxed: true,
    type: 'renderer',
    contextIsolated: true,
  })
}
