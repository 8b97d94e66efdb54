import { fieldText } from '@common/outside-data.ts'
import { withTimeLimit } from '@common/time-limit.ts'
import { withAuthRetry } from '@/core/request'
import { sessionOf, useAppStore, type PrintLayoutElement } from '@/core/store'
import type { UserConfig } from '@/core/user-config'
import { printedImageUrl, readFileAsDataUrl, renewReplacedImages, shrinkForPaper } from '@/features/print'
import { getSDK, scribeService } from '@/features/recording/engine'

/** Images are URLs, mostly data URLs, and the others are CSS lengths. */
export interface PrintLetterhead {
  headerImage?: string | undefined
  footerImage?: string | undefined
  headerWidth?: string | undefined
  footerWidth?: string | undefined
  headerHeight?: string | undefined
  footerHeight?: string | undefined
  headerTopMargin?: string | undefined
  /** An image was left out, because it can't be loaded. */
  lacksImage?: boolean
}

export class LetterheadError extends Error {
  override name = 'LetterheadError'
}

/**
 * The letterhead of the print settings, else that of the session's clinic in the doctor's profile; may be empty. Rejects
 * with a LetterheadError if it can't be read: the document must not go out under another one.
 */
export async function getPrintHeaderFooter(sessionId: string): Promise<PrintLetterhead> {
  const own = await fromUserConfig()
  const isSet = own.headerImage || own.footerImage || own.headerHeight || own.footerHeight
  return withoutBrokenImages(isSet ? own : await fromDoctorProfile(sessionId))
}

async function withoutBrokenImages(letterhead: PrintLetterhead): Promise<PrintLetterhead> {
  const { headerImage, footerImage } = letterhead
  const [header, footer] = await Promise.all([headerImage, footerImage].map(embedded))
  return {
    ...letterhead,
    headerImage: header,
    footerImage: footer,
    lacksImage: Boolean(headerImage && !header) || Boolean(footerImage && !footer),
  }
}

const IMAGE_LIMIT_MS = 10_000
/** A larger image is shrunk first: copying it into each PDF takes seconds on a slow computer. */
const LARGE_IMAGE_BYTES = 1_000_000

/**
 * The image itself as a data URL: the PDF is made in another window, where a failed download would leave it out without a
 * word. The URL remains if the storage lets no page read it, and undefined if it can't be loaded at all.
 */
async function embedded(url: string | undefined): Promise<string | undefined> {
  if (!url) return undefined
  const image = await withTimeLimit(IMAGE_LIMIT_MS, (signal) => asDataUrl(url, signal)).catch(() => null)
  if (image && (await canLoad(image))) return image
  return (await canLoad(url)) ? url : undefined
}

async function asDataUrl(url: string, signal: AbortSignal): Promise<string | null> {
  const load = (cache?: RequestCache) => fetch(url, { credentials: 'omit', cache, signal })
  // A copy cached by a plain image load has no CORS headers, and is refused.
  const response = await load().catch(() => load('reload'))
  const file = await response.blob()
  if (!response.ok) return null
  return file.size > LARGE_IMAGE_BYTES ? shrinkForPaper(file) : readFileAsDataUrl(file)
}

async function canLoad(source: string): Promise<boolean> {
  const image = new Image()
  image.src = source
  return withTimeLimit(IMAGE_LIMIT_MS, () => image.decode()).then(
    () => true,
    () => false,
  )
}

/** The response, unless it is a failure. A doctor without settings or a profile, status 404, is none. */
async function readOrThrow<Response extends { ok: boolean; status_code: number }>(
  read: () => Promise<Response>,
  label: string,
): Promise<Response> {
  const reading = withAuthRetry(read, label).catch((cause: unknown) => {
    throw new LetterheadError(label, { cause })
  })
  const [response] = await Promise.all([reading, renewReplacedImages()])
  if (response.ok || response.status_code === 404) return response
  throw new LetterheadError(`${label}: ${response.status_code}`)
}

async function fromUserConfig(): Promise<PrintLetterhead> {
  const response = await readOrThrow(() => getSDK().sessions.getConfig(), 'get config for print')
  const { header, footer }: UserConfig = response.data ?? {}
  return {
    headerImage: imageOf(header),
    footerImage: imageOf(footer),
    headerWidth: inCentimetres(header, 'width'),
    footerWidth: inCentimetres(footer, 'width'),
    headerHeight: inCentimetres(header, 'height'),
    footerHeight: inCentimetres(footer, 'height'),
  }
}

const fresh = (url: string | null | undefined) => (url ? printedImageUrl(url) : undefined)
const imageOf = (element: PrintLayoutElement | null | undefined) =>
  element?.type === 'image' ? fresh(element.url) : undefined

function inCentimetres(element: PrintLayoutElement | null | undefined, side: 'width' | 'height') {
  return element ? `${element.unit === 'mm' ? element[side] / 10 : element[side]}cm` : undefined
}

async function fromDoctorProfile(sessionId: string): Promise<PrintLetterhead> {
  const clinic_id = fieldText(sessionOf(sessionId)?.additional_data['clinic_id'])
  const doctor_oid = useAppStore.getState().loggedInUserDetails?.oid ?? ''
  const { data } = await readOrThrow(
    () => scribeService.getDoctorHeaderFooter({ doctor_oid, clinic_id }),
    'get doctor header footer',
  )
  return {
    headerImage: fresh(data?.header_img),
    footerImage: fresh(data?.footer_img),
    headerHeight: data?.header_height || undefined,
    footerHeight: data?.footer_height || undefined,
    headerTopMargin: data?.header_top_margin || undefined,
  }
}

/** A length that is safe inside a stylesheet, or undefined. A bare number counts as pixels. */
export function cssLength(text: string | number | undefined): string | undefined {
  const [, number, unit = 'px'] = /^(\d+\.?\d*|\.\d+)\s*(cm|mm|px|in|pt|%)?$/i.exec(`${text}`.trim()) ?? []
  return number && `${Number(number)}${unit}`
}
