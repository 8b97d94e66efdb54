import type { PDFPageProxy, PDFWorker } from 'pdfjs-dist'
import { fetchRecordFile } from '../../client'

type PdfJs = typeof import('pdfjs-dist')

interface Renderer {
  pdfjs: PdfJs
  worker: PDFWorker
}

export interface PdfPageImage {
  pageNum: number
  /** An object URL, which the receiver revokes. */
  url: string
  /** In layout pixels at the base width. */
  width: number
  height: number
}

/** Served by web/pdf-renderer-files.ts. */
const fileUrl = (path: string) => new URL(`/pdfjs/${path}`, window.location.href).href

let renderer: Promise<Renderer> | undefined
let attempts = 0

/** Loaded once for the page, and again after a failure. All documents share its worker. */
export function loadRenderer(): Promise<Renderer> {
  renderer ??= startRenderer().catch((error: unknown) => {
    renderer = undefined
    throw error
  })
  return renderer
}

async function startRenderer(): Promise<Renderer> {
  // A browser remembers a failed import, so each further attempt has a URL of its own.
  const query = attempts++ > 0 ? `?attempt=${attempts}` : ''
  // Started here, not by the library, so that the two large scripts load side by side.
  const port = new Worker(fileUrl('pdf.worker.min.mjs'), { type: 'module' })
  const workerReady = new Promise((resolve, reject) => {
    port.addEventListener('message', resolve, { once: true })
    port.addEventListener('error', () => reject(new Error('The PDF worker did not load')), { once: true })
  })
  try {
    const library = import(/* @vite-ignore */ fileUrl(`pdf.min.mjs${query}`)) as Promise<PdfJs>
    const [pdfjs] = await Promise.all([library, workerReady])
    return { pdfjs, worker: pdfjs.PDFWorker.create({ port }) }
  } catch (error) {
    port.terminate()
    throw error
  }
}

const MAX_RESOLUTION = 4
/** Browsers draw nothing on a larger canvas, or run out of memory. */
const MAX_CANVAS_SIDE = 16_384
const MAX_CANVAS_PIXELS = 2 ** 25

/** Canvas pixels for each layout pixel: enough to zoom in without drawing again, and less for an over-long page. */
export function drawingResolution(width: number, height: number, devicePixelRatio: number): number {
  const bySide = MAX_CANVAS_SIDE / Math.max(width, height)
  return Math.min(
    2 * devicePixelRatio,
    MAX_RESOLUTION,
    bySide,
    Math.sqrt(MAX_CANVAS_PIXELS / (width * height)),
  )
}

async function drawPage(page: PDFPageProxy, baseWidth: number) {
  const scale = baseWidth / page.getViewport({ scale: 1 }).width
  const { width, height } = page.getViewport({ scale })
  const viewport = page.getViewport({
    scale: scale * drawingResolution(width, height, window.devicePixelRatio),
  })
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.floor(viewport.width))
  canvas.height = Math.max(1, Math.floor(viewport.height))
  await page.render({ canvas, viewport }).promise
  page.cleanup()
  // Unlike a data URL, a blob is encoded without blocking the page.
  const image = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))
  canvas.width = 0
  if (!image) throw new Error(`Page ${page.pageNumber} could not be drawn`)
  return { image, width, height }
}

/** Renders the pages in order. No more pages are delivered after an abort. */
export async function renderPdfPages(
  { url, baseWidth, signal }: { url: string; baseWidth: number; signal: AbortSignal },
  onPage: (page: PdfPageImage) => void,
): Promise<void> {
  const [{ pdfjs, worker }, file] = await Promise.all([loadRenderer(), fetchRecordFile(url)])
  const data = await file.arrayBuffer()
  if (signal.aborted) return
  const opening = pdfjs.getDocument({
    data,
    worker,
    isEvalSupported: false,
    cMapUrl: fileUrl('cmaps/'),
    iccUrl: fileUrl('iccs/'),
    standardFontDataUrl: fileUrl('standard_fonts/'),
    wasmUrl: fileUrl('wasm/'),
  })
  try {
    const pdf = await opening.promise
    for (let pageNum = 1; pageNum <= pdf.numPages; pageNum++) {
      const { image, ...size } = await drawPage(await pdf.getPage(pageNum), baseWidth)
      if (signal.aborted) return
      onPage({ pageNum, url: URL.createObjectURL(image), ...size })
    }
  } finally {
    opening.destroy().catch(() => {})
  }
}
