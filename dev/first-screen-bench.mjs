// Measures the time to the first screen. The host and the services respond instantly here, so only the application
// itself is measured. A bare React page in the same run provides this machine's baseline.
import { atMost, exactly, under } from '../web/bench/targets.ts'
import { firstScreenScripts, limitKilobytes } from './first-screen-scripts.mjs'
import { servePage } from './serve-page.ts'

/**
 * An odd number of runs has a single middle result: of 15 sorted runs, measure() takes index 7,
 * the eighth.
 */
const runs = 15

/** Module paths that must only load on first use. */
const onDemand = {
  'the editor': /features\/editor\/|node_modules\/(@tiptap\/|prosemirror-)/,
  'the records':
    /features\/records\/(client|fhir|view|kit\/(?!binding\/(client-slot|trend-cache)))|pdfjs-dist/,
  'Ask AI': /features\/(agent|askai\/[^/]+)\//,
  'the template pages and their editor': /features\/templates\/(pages|memory)\/|easymde/,
  'the settings and onboarding': /features\/(settings|onboarding)\//,
}

/**
 * Both pages go through the same measure(), so the rows compare like with like: an application at
 * 600 ms against a bare page at 200 ms reads "3.0 times the bare page". The script figures of the
 * blocking rows come from the build's own report instead, because a browser can't tell which of
 * the loaded scripts the first paint had to wait for.
 */
export const firstScreenBench = {
  name: 'first-screen',
  async run(browser) {
    const bare = await measure(browser, 'bench/bare-react.html', (url) => url)
    // The leading slash replaces the path of the served address and keeps its origin, so the
    // application opens directly on a session.
    const application = await measure(browser, 'index.html', (url) => new URL('/session?id=1', url).href)
    const blocking = await firstScreenScripts()
    const ratioRow = (what, ratio) => ({
      what,
      measured: `${ratio.toFixed(1)} times the bare page`,
      target: under(4, 'times', ratio),
    })
    return {
      title: 'First screen of a session, opened afresh',
      rows: [
        {
          what: 'a bare React page',
          measured: `${bare.ms.toFixed(0)} ms, ${bare.kilobytes.toFixed(0)} kB of scripts`,
        },
        {
          what: 'the application',
          measured: `${application.ms.toFixed(0)} ms, ${application.kilobytes.toFixed(0)} kB of scripts`,
        },
        ratioRow('time', application.ms / bare.ms),
        // The sidebar and other on-demand parts load meanwhile, but the first paint doesn't wait for them
        ratioRow('blocking scripts', blocking.kilobytes / bare.kilobytes),
        ...scriptRows(blocking),
      ],
    }
  },
}

/**
 * Flattens the chunks to the ids of their modules. Each pattern of onDemand then becomes a row
 * whose target is zero, so a single static import that pulls such a part into the first screen
 * shows up as a count.
 */
function scriptRows({ chunks, kilobytes }) {
  const modules = chunks.flatMap((chunk) => Object.keys(chunk.modules))
  return [
    {
      what: 'scripts that it must wait for',
      measured: `${kilobytes.toFixed(0)} kB`,
      target: atMost(limitKilobytes, 'kB', kilobytes),
    },
    ...Object.entries(onDemand).map(([part, paths]) => {
      const count = modules.filter((id) => paths.test(id)).length
      return { what: `of these, ${part}`, measured: `${count} modules`, target: exactly(0, '', count) }
    }),
  ]
}

/** The median time until the page has a heading, and the size of the scripts that it loaded until then. */
async function measure(browser, name, addressOf) {
  const served = await servePage(name)
  const results = []
  try {
    for (let run = 0; run < runs; run++) {
      // A new context starts with an empty cache and empty storage, so each run is a first visit.
      const context = await browser.newContext()
      const page = await context.newPage()
      // Init scripts run before the page's own scripts, so both must be registered before goto().
      // They are sent to the browser as source text, which is why the two functions use nothing
      // from this module's scope.
      await page.addInitScript(answerAtOnce)
      await page.addInitScript(watchFirstHeading)
      await page.goto(addressOf(served.url))
      // evaluate() waits for the promise, so the context closes only after a heading has appeared.
      results.push(await page.evaluate(() => window.firstHeading))
      await context.close()
    }
  } finally {
    // Also runs when a page fails, so that the server doesn't outlive the measurement.
    await served.close()
  }
  // Sorting whole results keeps the time and the script size of the same run together.
  return results.sort((a, b) => a.ms - b.ms)[Math.floor(runs / 2)]
}

function watchFirstHeading() {
  window.firstHeading = new Promise((found) => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector('h1')) return
      observer.disconnect()
      // Resource entries cover what has finished loading by now. Only names that end in .js count,
      // and decodedBodySize is the size after decompression, so transfer encoding doesn't alter
      // the figure.
      const scripts = performance.getEntriesByType('resource').filter(({ name }) => name.endsWith('.js'))
      found({
        ms: performance.now(),
        kilobytes: scripts.reduce((sum, script) => sum + script.decodedBodySize, 0) / 1024,
      })
    })
    // Watches the document itself, because the body doesn't exist yet when this runs.
    observer.observe(document, { subtree: true, childList: true })
  })
}

/**
 * Replaces the bridge objects and the remote services with immediate answers: a signed-in user who
 * has finished the onboarding. Without the completed step in the config, the application might not
 * go straight to the session.
 */
function answerAtOnce() {
  const user = { uuid: 'doctor' }
  const config = { data: { onboarding_step: 'onboarding_completed' } }
  window.authApi = { initialTokens: { authToken: 'access', refreshToken: 'refresh' } }
  window.networkApi = {
    request: async ({ url }) => ({
      ok: true,
      status: 200,
      statusText: 'OK',
      headers: {},
      body: JSON.stringify(url.endsWith('/whoami') ? user : config),
    }),
  }
  // Kept before the replacement, and bound because the browser's fetch rejects a foreign receiver.
  // Requests to the page's own origin still use it; other origins get the config.
  const load = window.fetch.bind(window)
  window.fetch = async (url, init) =>
    new URL(url, window.location.href).origin === window.location.origin
      ? load(url, init)
      : Response.json(config)
}
