import { clamp, PRINT_LAYOUT_LIMITS, type BandLimits } from './limits'

const DOWNLOAD_LIMIT_MS = 60_000

/** A canvas for an image of this size, with no more pixels than the page shows. */
function canvasForPage(width: number, height: number) {
  const reduction = Math.min(1, PRINT_LAYOUT_LIMITS.pageWidthPixels / width)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(width * reduction)
  canvas.height = Math.round(height * reduction)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Could not get canvas 2d context')
  context.imageSmoothingQuality = 'high'
  return { canvas, context }
}

interface PixelArea {
  x: number
  y: number
  width: number
  height: number
}

/** Cuts a selection, given in displayed pixels, out of an image. */
export async function cropImage(image: HTMLImageElement, area: PixelArea): Promise<string> {
  const isPhoto = await isJpeg(image.src)
  const scaleX = image.naturalWidth / image.width
  const scaleY = image.naturalHeight / image.height
  const [width, height] = [area.width * scaleX, area.height * scaleY]
  const { canvas, context } = canvasForPage(width, height)
  context.drawImage(image, area.x * scaleX, area.y * scaleY, width, height, 0, 0, canvas.width, canvas.height)
  // A photo is ten times as large as a PNG. Other images may be transparent.
  return isPhoto ? canvas.toDataURL('image/jpeg', 0.95) : canvas.toDataURL('image/png')
}

/** The image on white, as a JPEG. A scan becomes a tenth as large. */
export async function shrinkForPaper(file: Blob): Promise<string> {
  const image = await createImageBitmap(file)
  const { canvas, context } = canvasForPage(image.width, image.height)
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  image.close()
  return canvas.toDataURL('image/jpeg', 0.9)
}

async function isJpeg(source: string): Promise<boolean> {
  const dataUrl = source.startsWith('data:') ? source : await fetchImageAsDataUrl(source)
  return /^image\/jpe?g$/.test(storableImage(dataUrl)?.content_type ?? '')
}

export function readFileAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(reader.result as string))
    reader.addEventListener('error', () => reject(reader.error))
    reader.readAsDataURL(file)
  })
}

export function readImageSize(source: string): Promise<{ width: number; height: number }> {
  return new Promise((resolve, reject) => {
    const image = new Image()
    image.crossOrigin = 'anonymous'
    image.addEventListener('load', () => resolve({ width: image.naturalWidth, height: image.naturalHeight }))
    image.addEventListener('error', () => reject(new Error('Could not load image')))
    image.src = source
  })
}

export async function fetchImageAsDataUrl(url: string): Promise<string> {
  // A copy cached by a plain image load has no CORS headers, and would be refused.
  const response = await fetch(url, {
    mode: 'cors',
    cache: 'reload',
    signal: AbortSignal.timeout(DOWNLOAD_LIMIT_MS),
  })
  if (!response.ok) throw new Error(`Failed to fetch image (${response.status})`)
  return readFileAsDataUrl(await response.blob())
}

/** The band height at which the image spans the page; the current one if the image can't be measured. */
export async function heightFromImage(
  source: string,
  limits: BandLimits,
  currentCm: number,
): Promise<number> {
  const size = await readImageSize(source).catch(() => null)
  if (!size?.width || !size.height) return currentCm
  const exact = (PRINT_LAYOUT_LIMITS.page.width * size.height) / size.width
  const stepped = Number((Math.round(exact / limits.step) * limits.step).toFixed(2))
  return clamp(stepped, limits.min, limits.max)
}

const STORABLE_TYPES = ['image/png', 'image/jpeg', 'image/jpg', 'image/gif', 'image/webp']

/** The payload and type of a data URL, or null if it is not an image type that the service accepts. */
export function storableImage(dataUrl: string): { data: string; content_type: string } | null {
  const [prefix, declared] = /^data:([^;,]*)[^,]*;base64,/.exec(dataUrl) ?? []
  if (!prefix) return null
  const data = dataUrl.slice(prefix.length)
  const content_type = STORABLE_TYPES.find((type) => type === declared?.toLowerCase()) ?? sniffType(data)
  return data && content_type ? { data, content_type } : null
}

/** Storage often serves images as "application/octet-stream". */
function sniffType(base64: string): string | null {
  const start = atob(base64.slice(0, 16))
  if (start.startsWith('\x89PNG')) return 'image/png'
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (start.startsWith('GIF8')) return 'image/gif'
  return start.startsWith('RIFF') && start.endsWith('WEBP') ? 'image/webp' : null
}
