// A window's page, backed by a Chromium target. Electron's getters are synchronous and DevTools is not, so the page
// caches its last known state and runs its commands sequentially.
import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type * as Electron from 'electron'
import { SerialQueue } from '../../common/serial-queue.ts'
import { sleep } from '../../common/sleep.ts'
import type { Target } from './browser.ts'
import { decode, encode } from './codec.ts'
import type { DevToolsSession } from './devtools.ts'
import { bindingName, isolatedWorldName, pageScripts } from './page/source.ts'

/**
 * A message with an `id` expects an answer, which is delivered under the same id. Synchronous
 * messages are answered while the page is paused and don't need one.
 */
export interface PageMessage {
  kind: 'invoke' | 'send' | 'sync' | 'host' | 'window' | 'navigate' | 'navigating'
  channel: string
  args: unknown[]
  id?: number
}

type WindowOpenHandler = Parameters<Electron.WebContents['setWindowOpenHandler']>[0]

/** What a page needs from the rest of the shell. */
export interface PageHost {
  /** Handles an invoke, send or sync message, and returns the response. */
  message(from: WebContents, message: PageMessage): unknown
  /** Calls the session's permission handler, and sets Chromium's permission accordingly. */
  permission(from: WebContents, name: string, mediaTypes: string[]): Promise<boolean>
  /** Calls the session's permission check handler. */
  permissionCheck(from: WebContents, name: string, mediaType?: string): boolean
  displayMedia(
    from: WebContents,
    video: boolean,
    audio: boolean,
  ): Promise<{ video: boolean; audio: boolean } | null>
  /** Opens a window that the page's window-open handler allowed. */
  openAllowed(url: string, options: Electron.BrowserWindowConstructorOptions): unknown
}

const errorCodes: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
}
/**
 * A name that isn't in the table gets -2, the same code as ERR_FAILED.
 */
const codeOf = (name: string) => errorCodes[name] ?? -2

/**
 * In inches and portrait, as DevTools expects paper sizes.
 */
const paperSizes: Record<string, [width: number, height: number]> = {
  A4: [8.27, 11.7],
  A5: [5.83, 8.27],
  Letter: [8.5, 11],
}

let nextId = 1

export class WebContents extends EventEmitter {
  readonly id = nextId++
  /**
   * Empty until setUp has run, as `session` is unset until then. Commands that may come early must
   * go through the queue, where setUp is the first job.
   */
  targetId = ''
  focused = false
  session!: DevToolsSession
  /** Called when the user closes the window. Returning true cancels the close. */
  onUserClose: () => boolean = () => false
  private readonly host: PageHost
  private readonly prefs: Electron.WebPreferences
  private readonly work = new SerialQueue()
  private windowOpen: WindowOpenHandler | null = null
  private url = ''
  private title = ''
  private destroyed = false
  private crashed = false
  private loading = false
  /** False for Chromium's error page, and for the blank page loaded after a crash. */
  private wanted = true
  /** The loader id of the navigation in flight. */
  private pendingLoaderId = ''
  /**
   * The main frame's id. The event handlers compare against it to ignore embedded frames.
   */
  private frameId = ''
  /**
   * The execution context of the main frame's isolated world, or 0 while there is none: before the
   * first load, between documents and after a crash.
   */
  private world = 0
  /**
   * Set once the window is to close for certain, so that the page's beforeunload prompt is
   * accepted without asking again.
   */
  private closeApproved = false
  /**
   * Settles the promise of the latest navigate call. It isn't cleared afterwards, because settling
   * a promise twice has no effect.
   */
  private navigation: { done: () => void; fail: (error: Error) => void } | null = null

  constructor(host: PageHost, prefs: Electron.WebPreferences, opened: Promise<Target>) {
    super()
    this.host = host
    this.prefs = prefs
    // The target is awaited inside the first job, so a loadURL called right after construction
    // waits until the page is set up.
    this.work.run(async () => this.setUp(await opened)).catch((error: unknown) => this.ignoreWhenGone(error))
  }

  /** Runs the job after all earlier ones. */
  enqueue<T>(job: () => Promise<T>): Promise<T> {
    // A job must not await another enqueued job, which couldn't start until the first one ended.
    // Code that runs inside a job talks to the session directly.
    return this.work.run(job)
  }

  private ignoreWhenGone(error: unknown): void {
    // Commands fail as a matter of course when their page goes away, so only errors from a live
    // page are logged.
    if (!this.destroyed) console.error('[shell] page', error)
  }

  /**
   * The order matters. Listeners are added before the domains are enabled, since enabling Runtime
   * reports the contexts that already exist. The frame id is fetched before that too, because the
   * context listener compares against it.
   */
  private async setUp({ targetId, session }: Target): Promise<void> {
    this.session = session
    this.targetId = targetId
    this.followScripts(session)
    this.followLoads(session)
    this.frameId = (await session.send('Page.getFrameTree')).frameTree.frame.id
    const scripts = pageScripts(
      this.prefs.preload,
      this.prefs.additionalArguments ?? [],
      this.prefs.backgroundThrottling === false,
    )
    // The scripts only run in documents created after they are added, so this has to finish before
    // the first navigation. The queue ensures that it does.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Network.enable'),
      session.send('Debugger.enable'),
      session.send('Inspector.enable'),
      session.send('Log.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Runtime.addBinding', { name: bindingName, executionContextName: isolatedWorldName }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: isolatedWorldName,
        source: scripts.isolated,
      }),
    ])
    if (this.prefs.javascript === false)
      await session.send('Emulation.setScriptExecutionDisabled', { value: true })
  }

  private followScripts(session: DevToolsSession): void {
    session.when('Runtime.executionContextCreated', ({ context }) => {
      const { frameId } = (context.auxData ?? {}) as { frameId?: string }
      // Embedded frames have an isolated world of the same name. Only the main frame's is kept, as
      // that is where `send` delivers.
      if (context.name === isolatedWorldName && frameId === this.frameId) this.world = context.id
    })
    session.when('Runtime.executionContextsCleared', () => {
      this.world = 0
    })
    session.when('Runtime.bindingCalled', (e) => {
      // The calling context is passed along, so the reply goes to the frame that asked, even if
      // that is an embedded one.
      if (e.name === bindingName) void this.received(decode(e.payload) as PageMessage, e.executionContextId)
    })
    // The page may be gone by the time we respond
    session.when('Debugger.paused', (e) => void this.replyWhilePaused(e).catch(() => {}))
    session.when('Runtime.consoleAPICalled', (e) => {
      // Primitive values arrive as `value`, while objects only have a description: logging 'a' and
      // {} gives `a Object`.
      const message = e.args.map((a) => String(a.value ?? a.description)).join(' ')
      this.emit('console-message', { level: e.type, message })
    })
    session.when('Runtime.exceptionThrown', ({ exceptionDetails: e }) =>
      this.emit('console-message', { level: 'error', message: e.exception?.description ?? e.text }),
    )
    session.when('Log.entryAdded', ({ entry }) =>
      this.emit('console-message', { level: entry.level, message: entry.text }),
    )
  }

  /**
   * Tracks a load through its events: frameStartedNavigating marks it as pending, the document
   * request announces it, frameNavigated commits its URL, the load event settles navigate's
   * promise, and frameStoppedLoading clears the loading state.
   */
  private followLoads(session: DevToolsSession): void {
    session.when('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      // If the ids differ, a newer navigation is already in flight and stays pending.
      if (frame.loaderId === this.pendingLoaderId) this.pendingLoaderId = ''
      // For an error page or the blank page after a crash, the handler stops before it updates the
      // URL. getURL and reload thus keep using the last real page.
      this.wanted = !frame.unreachableUrl && !this.crashed
      if (!this.wanted) return
      this.url = frame.url + (frame.urlFragment ?? '')
      this.emit('did-navigate', {}, this.url)
    })
    session.when('Page.navigatedWithinDocument', (e) => {
      if (e.frameId !== this.frameId) return
      this.url = e.url
      this.emit('did-navigate-in-page', {}, e.url, true)
    })
    session.when('Page.frameStartedNavigating', (e) => {
      if (e.frameId !== this.frameId) return
      // A same-document navigation requests no document, so it is announced here. It changes
      // neither the loading state nor the pending loader.
      if (e.navigationType === 'sameDocument') return this.navigationStarted(e.url, true)
      // This comes before the page's beforeunload; a close by the user has no such event
      this.pendingLoaderId = e.loaderId
      this.loading = true
    })
    /** The documents of frames, by request. */
    const framed = new Set<string>()
    // As in Electron, a navigation that the page blocked does not count as started
    session.when('Network.requestWillBeSent', (e) => {
      if (e.type === 'Document' && e.frameId !== this.frameId) framed.add(e.requestId)
      // A redirect repeats this event with the earlier response attached. Skipping those means
      // that a load redirected from one URL to another is announced once, with the first URL.
      if (e.type === 'Document' && e.frameId === this.frameId && !e.redirectResponse)
        this.navigationStarted(e.request.url, false)
    })
    session.when('Page.frameStoppedLoading', (e) => {
      if (e.frameId !== this.frameId) return
      // Clears what frameNavigated didn't, such as a navigation that failed or was cancelled
      // before it committed.
      this.pendingLoaderId = ''
      this.loading = false
      this.emit('did-stop-loading')
    })
    session.when('Network.loadingFailed', (e) => {
      if (e.type !== 'Document' || this.destroyed) return
      const name = e.errorText.replace('net::', '')
      // The last argument tells whether the main frame failed. Only requests of embedded frames
      // were added to the set, so a request missing from it belongs to the main frame.
      this.emit('did-fail-load', {}, codeOf(name), name, this.url, !framed.has(e.requestId))
    })
    session.when('Page.domContentEventFired', () => this.emit('dom-ready', {}))
    session.when('Page.loadEventFired', () => {
      // beforeunload only prompts on a page that has had a user gesture
      void session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})
      // Chromium's error page fires a load event too. Without this check, it would resolve the
      // promise of a navigation that had failed.
      if (!this.wanted) return
      this.navigation?.done()
      this.emit('did-finish-load', {})
    })
    // A crashed page fires no load event, so a waiting navigation is rejected here; otherwise the
    // queue would stay blocked. Resetting the world makes `send` drop messages until a new page
    // has loaded.
    session.when('Inspector.targetCrashed', () => {
      this.crashed = true
      this.world = 0
      session.failWaiting('the page has crashed')
      this.navigation?.fail(new Error('The page crashed during its load'))
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 })
    })
    // A dialog halts the page until it is answered, so each one gets an answer, without being
    // shown.
    session.when('Page.javascriptDialogOpening', (e) => {
      void this.answerDialog(e.type === 'beforeunload').catch(() => {})
    })
  }

  /**
   * Passes the same facts twice, as Electron does: in a details object, and as separate arguments
   * for older listeners.
   */
  private navigationStarted(url: string, isSameDocument: boolean): void {
    this.emit('did-start-navigation', { url, isSameDocument, isMainFrame: true }, url, isSameDocument, true)
  }

  /**
   * Decides between four cases: ordinary dialogs and approved closes are accepted; a prompt during
   * a navigation is up to the host; any other beforeunload prompt means that the user is closing
   * the window.
   */
  private async answerDialog(beforeUnload: boolean): Promise<void> {
    if (!beforeUnload || this.closeApproved) {
      await this.session.send('Page.handleJavaScriptDialog', { accept: true })
      return
    }
    if (this.pendingLoaderId) {
      // The page blocks a navigation. Electron cancels it unless the host overrides that
      const leaves = this.mayUnload()
      // The cancelled navigation must not stay pending, or the next close by the user would be
      // taken for a navigation.
      if (!leaves) this.pendingLoaderId = ''
      await this.session.send('Page.handleJavaScriptDialog', { accept: leaves })
      return
    }
    // The close is refused first, which keeps the window open while onUserClose decides. If it
    // doesn't cancel, closing starts over in closeUnlessBlocked, which checks the page's objection
    // itself.
    await this.session.send('Page.handleJavaScriptDialog', { accept: false })
    if (!this.onUserClose()) await this.closeUnlessBlocked()
  }

  /** Closes the window, unless its page blocks unloading and the host doesn't override that. */
  async closeUnlessBlocked(): Promise<boolean> {
    // A page without an isolated world, or one that fails to answer, counts as not objecting, so
    // it can't keep its window open.
    const asks = this.world ? await this.evaluateIsolated('__asksToStay()').catch(() => false) : false
    const closes = !asks || this.mayUnload()
    if (closes) await this.close()
    return closes
  }

  /**
   * In this event, preventDefault overrides the page and lets it unload. Emitting is synchronous,
   * so the listeners have had their say when this returns. Without a listener, the page's
   * objection stands.
   */
  private mayUnload(): boolean {
    let overruled = false
    this.emit('will-prevent-unload', { preventDefault: () => (overruled = true) })
    return overruled
  }

  /** A load that never ends would hold up everything queued behind it. */
  abandonLoad(): void {
    this.navigation?.fail(new Error('The window was closed during the load'))
  }

  async close(): Promise<void> {
    // This must be set before the command is sent, because the page may respond with a
    // beforeunload prompt. The command bypasses the queue, so a load in progress doesn't delay it.
    this.closeApproved = true
    await this.session.send('Page.close').catch(() => {})
  }

  /**
   * Handles a message that arrived through the binding. Window messages only update the focus
   * state and emit an event; the others are handled by the shell or the host, and their result or
   * error is sent back.
   */
  private async received(message: PageMessage, context: number): Promise<void> {
    if (message.kind === 'window') {
      if (message.channel === 'focus') this.focused = true
      if (message.channel === 'blur') this.focused = false
      this.emit('shell-window', message.channel)
      return
    }
    let reply: object
    try {
      const value = await (message.kind === 'host'
        ? this.handleHostMessage(message)
        : this.host.message(this, message))
      reply = { id: message.id, value }
    } catch (error) {
      // Errors cross to the page as text. If a handler for `save` throws Error('full'), the page
      // gets "Error invoking remote method 'save': Error: full".
      reply = { id: message.id, error: `Error invoking remote method '${message.channel}': ${String(error)}` }
    }
    // A message without an id gets no reply, so an error in its handler is dropped here.
    if (message.id) await this.deliver(reply, context).catch(() => {})
  }

  /**
   * Answers the messages meant for the shell itself. Some results are promises, which `received`
   * awaits and the synchronous path can't. An unknown channel gives null.
   */
  private handleHostMessage({ channel, args }: PageMessage): unknown {
    if (channel === 'permission') return this.host.permission(this, args[0] as string, args[1] as string[])
    if (channel === 'permission-check')
      return this.host.permissionCheck(this, args[0] as string, args[1] as string | undefined)
    if (channel === 'display-media')
      return this.host.displayMedia(this, args[0] as boolean, args[1] as boolean)
    if (channel === 'window-open') this.openWindow(args[0] as string, args[1] as string, args[2] as string)
    return null
  }

  private openWindow(url: string, frameName: string, features: string): void {
    const details = {
      url,
      frameName,
      features,
      disposition: 'new-window',
      referrer: { url: this.url, policy: 'default' },
    }
    // Without a handler, windows are allowed, as in Electron. Any action other than `allow` opens
    // nothing and emits no event.
    const answer = this.windowOpen?.(details as Electron.HandlerDetails) ?? { action: 'allow' }
    if (answer.action === 'allow')
      this.emit(
        'did-create-window',
        this.host.openAllowed(url, answer.overrideBrowserWindowOptions ?? {}),
        details,
      )
  }

  /** Responds to a page that is paused at the preload's debugger statement. */
  private async replyWhilePaused(paused: Protocol.Debugger.PausedEvent): Promise<void> {
    // The first call frame is the innermost one, where the debugger statement is. The expressions
    // below can read and assign the local variables there.
    const { callFrameId } = paused.callFrames[0]!
    const evaluate = (expression: string) =>
      this.session.send('Debugger.evaluateOnCallFrame', { callFrameId, expression, returnByValue: true })
    // When the paused code has no such variable, the evaluation reports an exception, which tells
    // the two kinds of debugger statement apart.
    const asked = await evaluate('shellRequest')
    // Without a request, this is one of the page's own debugger statements
    if (!asked.exceptionDetails) {
      let reply: object
      try {
        // The page stands still until it is resumed, so the answer has to be ready at once;
        // nothing is awaited here. An error is sent back as text, so the page still gets a reply.
        reply = { value: this.handleSyncMessage(decode(asked.result.value as string) as PageMessage) }
      } catch (error) {
        reply = { error: String(error) }
      }
      await evaluate(`shellReply = ${JSON.stringify(encode(reply))}`)
    }
    // This also runs for the page's own debugger statements, which would otherwise halt it for
    // good.
    await this.session.send('Debugger.resume')
  }

  private handleSyncMessage(message: PageMessage): unknown {
    // Lets the page ask whether a navigation is in flight, including one that was only just
    // allowed below.
    if (message.kind === 'navigating') return !!this.pendingLoaderId
    if (message.kind === 'host') return this.handleHostMessage(message)
    if (message.kind !== 'navigate') return this.host.message(this, message)
    // Listeners can veto the navigation while the page waits. If they don't, a placeholder marks
    // it as pending, so that answerDialog doesn't mistake its beforeunload prompt for a close. The
    // real loader id replaces the placeholder when the navigation starts.
    let allowed = true
    const preventDefault = () => (allowed = false)
    this.emit('will-navigate', { preventDefault, url: message.channel, isMainFrame: true }, message.channel)
    // A navigation started by the page itself fires beforeunload before it begins
    if (allowed) this.pendingLoaderId ||= 'the page asked'
    else {
      // In Electron a navigation has already started by the time it can be prevented
      const details = { url: message.channel, isSameDocument: false, isMainFrame: true }
      // No navigation will follow, so both its start and its end are reported here for listeners
      // that expect the pair.
      this.emit('did-start-navigation', details, details.url, false, true)
      this.emit('did-stop-loading')
    }
    return allowed
  }

  private deliver(message: object, contextId: number): Promise<unknown> {
    // The inner encoding prepares the values, and JSON.stringify turns the result into a literal
    // that can be placed in the script.
    const expression = `__deliver(${JSON.stringify(encode(message))})`
    return this.session.send('Runtime.evaluate', { contextId, expression })
  }

  private async evaluateIsolated(expression: string): Promise<unknown> {
    const { result } = await this.session.send('Runtime.evaluate', {
      contextId: this.world,
      expression,
      returnByValue: true,
    })
    return result.value
  }

  send(channel: string, ...args: unknown[]): void {
    // The clone takes a snapshot, so later changes by the caller aren't sent. It throws on values
    // that can't be cloned, such as functions.
    const message = { channel, args: structuredClone(args) }
    // Messages aren't stored: one sent while the page has no isolated world is lost.
    if (this.world) void this.deliver(message, this.world).catch(() => {})
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.windowOpen = handler
  }

  loadURL(url: string): Promise<void> {
    // Set before the job starts, so isLoading is already true while the load waits in the queue.
    this.loading = true
    return this.enqueue(() => this.navigate(url))
  }

  reload(): void {
    this.loading = true
    // The URL is read when the job runs: after a queued loadURL, this reloads the new page.
    // Failures are ignored here, since nobody holds the promise.
    this.enqueue(() => this.navigate(this.url)).catch(() => {})
  }

  /**
   * Runs as a queued job that lasts until the page has loaded. It revives a crashed page first,
   * and throws an error like Electron's if the load fails.
   */
  private async navigate(url: string): Promise<void> {
    if (this.crashed) {
      // A new renderer starts before its debugger does, and the preload's synchronous calls need the debugger
      const stopped = new Promise((done) => this.session.once('Page.frameStoppedLoading', done))
      await this.session.send('Page.navigate', { url: 'about:blank' })
      await Promise.race([stopped, sleep(5000)])
      await this.session.send('Debugger.enable')
      // Cleared only after the blank page has loaded, because frameNavigated uses the flag to
      // ignore that page. The wait above is limited to 5 seconds, so a missing event can't block
      // the queue.
      this.crashed = false
    }
    if (this.world) await this.evaluateIsolated('__leave()').catch(() => {})
    // The callbacks are in place before the command is sent, as the load event or a crash could
    // come before its reply.
    const loaded = new Promise<void>((done, fail) => {
      this.navigation = { done, fail }
    })
    loaded.catch(() => {}) // it can reject before anyone awaits it
    const { errorText } = await this.session.send('Page.navigate', { url })
    // Returning the promise holds the queue until the load event, so a script enqueued after
    // loadURL runs in the loaded page.
    if (!errorText) return loaded
    this.loading = false
    const name = errorText.replace('net::', '')
    // Chromium still shows its error page, which would abort a load that starts immediately
    if (name !== 'ERR_ABORTED')
      await Promise.race([new Promise((done) => this.session.once('Page.loadEventFired', done)), sleep(1000)])
    const error = new Error(`${name} (${codeOf(name)}) loading '${url}'`)
    throw Object.assign(error, { code: name, errno: codeOf(name), url })
  }

  getURL(): string {
    return this.url
  }
  getTitle(): string {
    return this.title
  }
  titleChanged(title: string): void {
    this.title = title
  }
  isDestroyed(): boolean {
    return this.destroyed
  }
  /**
   * The flag is set first, so errors from commands cut short aren't logged and listeners see the
   * page as destroyed. Abandoning the load releases the queue.
   */
  gone(): void {
    this.destroyed = true
    this.focused = false
    this.abandonLoad()
    this.emit('destroyed')
  }
  isFocused(): boolean {
    return this.focused
  }
  isLoading(): boolean {
    return this.loading
  }
  isLoadingMainFrame(): boolean {
    return this.loading
  }
  /** Chromium's DevTools can't open on this window; attach a second DevTools client instead. */
  openDevTools(): void {}

  /**
   * Runs in the page's own world, after any queued load. A promise is awaited, and the result is
   * copied by value, so it must be serialisable. An exception in the page rejects with its
   * description.
   */
  executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return this.enqueue(async () => {
      const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
        expression: code,
        userGesture,
        awaitPromise: true,
        returnByValue: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value as unknown
    })
  }

  async printToPDF(options: Electron.PrintToPDFOptions): Promise<Buffer> {
    const { pageSize = 'Letter', margins, landscape, printBackground, scale, preferCSSPageSize } = options
    // A size given as an object is used as it is; an unknown name falls back to Letter.
    const [paperWidth, paperHeight] =
      typeof pageSize === 'object'
        ? [pageSize.width, pageSize.height]
        : (paperSizes[pageSize] ?? paperSizes['Letter']!)
    const edges = margins // as in Electron, `marginType` only applies to printers
    // Options that weren't given are left out altogether, so that DevTools applies its own
    // defaults.
    const { data } = await this.enqueue(() =>
      this.session.send('Page.printToPDF', {
        ...(landscape === undefined ? {} : { landscape }),
        ...(printBackground === undefined ? {} : { printBackground }),
        ...(scale === undefined ? {} : { scale }),
        ...(preferCSSPageSize === undefined ? {} : { preferCSSPageSize }),
        paperWidth,
        paperHeight,
        ...(edges?.top === undefined ? {} : { marginTop: edges.top }),
        ...(edges?.bottom === undefined ? {} : { marginBottom: edges.bottom }),
        ...(edges?.left === undefined ? {} : { marginLeft: edges.left }),
        ...(edges?.right === undefined ? {} : { marginRight: edges.right }),
      }),
    )
    return Buffer.from(data, 'base64')
  }

  async capturePage(): Promise<{ toPNG(): Buffer }> {
    // The screenshot is taken now, in turn with the other jobs; toPNG only decodes it and can be
    // called repeatedly.
    const { data } = await this.enqueue(() => this.session.send('Page.captureScreenshot', {}))
    return { toPNG: () => Buffer.from(data, 'base64') }
  }
}
