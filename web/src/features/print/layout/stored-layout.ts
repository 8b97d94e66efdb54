/** Converts between the editing state and the `header` and `footer` of the user's configuration. */
import type { PrintLayoutElement } from '@/core/store'
import { withCacheBuster } from '../cache-buster'
import type { PrintConfigUpdate } from '../save-print-config'
import { fetchImageAsDataUrl, storableImage } from './image-utils'
import { clamp, PRINT_LAYOUT_LIMITS as LIMITS, type BandLimits } from './limits'
import { emptySide, imageInEffect, type ImageSide, type PrintLayoutState } from './state'

/**
 * Null and undefined are treated alike: the band has no stored element.
 */
type Stored = PrintLayoutElement | null | undefined

/**
 * Stored lengths are whole millimetres, so 2.4 cm becomes 24 and finer fractions are rounded away.
 */
const millimetres = (cm: number) => Math.round(cm * 10)
const sizeOf = (heightCm: number) => ({
  width: millimetres(LIMITS.page.width),
  height: millimetres(heightCm),
  unit: 'mm',
})
/**
 * A unit other than "mm" is read as centimetres.
 */
const heightInCm = ({ height, unit }: PrintLayoutElement) => (unit === 'mm' ? height / 10 : height)

/** @throws when an image can't be downloaded or is not an image: saving null in its place would erase it. */
export async function serializePrintLayout(state: PrintLayoutState): Promise<PrintConfigUpdate> {
  const [header, footer] = await elementsOf(state)
  return { request_type: 'user', data: { header, footer } }
}

/**
 * The header comes first and the footer second; the caller takes them apart by position.
 */
async function elementsOf(state: PrintLayoutState): Promise<(PrintLayoutElement | null)[]> {
  if (!state.enabled) return [null, null]
  // Both images are prepared at the same time. If one fails, the whole call rejects, so a layout
  // with only one of its images is never returned.
  if (state.activeTab === 'upload')
    return Promise.all([imageElement(state.header, LIMITS.header), imageElement(state.footer, LIMITS.footer)])
  const { headerSpaceCm, footerSpaceCm } = state.simpleLayout
  return [headerSpaceCm, footerSpaceCm].map((space) => ({ type: 'margin', ...sizeOf(space) }))
}

/** The service does not accept a URL, so an unchanged image is downloaded and sent again. */
async function imageElement(side: ImageSide, limits: BandLimits): Promise<PrintLayoutElement | null> {
  const source = imageInEffect(side)
  if (!source) return null
  const image = storableImage(source.startsWith('data:') ? source : await fetchImageAsDataUrl(source))
  if (!image) throw new Error('The letterhead is not a PNG, JPEG, GIF or WebP image')
  // A height of 0 falls back to the band's default, for instance 6 cm for the header.
  return { type: 'image', ...image, ...sizeOf(side.heightCm || limits.default) }
}

/**
 * One image is enough to open the upload tab, even if the other band is a margin. With nothing
 * stored, the simple tab is chosen with spaces of 4 and 3 cm.
 */
export function parsePrintLayout(header: Stored, footer: Stored): PrintLayoutState {
  const spaceOf = (element: Stored) => (element?.type === 'margin' ? heightInCm(element) : null)
  return {
    enabled: true,
    activeTab: header?.type === 'image' || footer?.type === 'image' ? 'upload' : 'simple-layout',
    header: parseSide(header, LIMITS.header),
    footer: parseSide(footer, LIMITS.footer),
    simpleLayout: {
      headerSpaceCm: spaceOf(header) ?? LIMITS.space.defaultHeader,
      footerSpaceCm: spaceOf(footer) ?? LIMITS.space.defaultFooter,
    },
  }
}

/**
 * The stored image counts as both original and cropped, because no selection is stored with it. A
 * band that holds a margin or nothing becomes an empty side with the default height. Stored
 * heights are limited by `savedMax`, not by the slider's `max`, so a header of 75 mm stays at 7.5
 * cm.
 */
function parseSide(element: Stored, limits: BandLimits): ImageSide {
  if (element?.type !== 'image') return emptySide(limits.default)
  const image = element.url ? withCacheBuster(element.url) : null
  return {
    originalImage: image,
    croppedImage: image,
    savedCrop: null,
    heightCm: clamp(heightInCm(element), limits.min, limits.savedMax),
  }
}
