import { PRINT_LAYOUT_LIMITS } from './limits'

export type Band = 'header' | 'footer'

/** A crop selection in percent of the image. */
export interface SavedCrop {
  unit: '%'
  x: number
  y: number
  width: number
  height: number
}

export interface ImageSide {
  /** The data URL of a picked file, or the URL of the stored image. */
  originalImage: string | null
  croppedImage: string | null
  savedCrop: SavedCrop | null
  heightCm: number
}

/** Blank space for pre-printed paper. */
export interface SimpleLayout {
  headerSpaceCm: number
  footerSpaceCm: number
}

/** What the print settings page edits. Only the active tab's values are saved. */
export interface PrintLayoutState {
  enabled: boolean
  activeTab: 'upload' | 'simple-layout'
  header: ImageSide
  footer: ImageSide
  simpleLayout: SimpleLayout
}

export const emptySide = (heightCm: number): ImageSide => ({
  originalImage: null,
  croppedImage: null,
  savedCrop: null,
  heightCm,
})

export const imageInEffect = (side: ImageSide) => side.croppedImage ?? side.originalImage

export const DEFAULT_PRINT_LAYOUT: PrintLayoutState = {
  enabled: true,
  activeTab: 'upload',
  header: emptySide(PRINT_LAYOUT_LIMITS.header.default),
  footer: emptySide(PRINT_LAYOUT_LIMITS.footer.default),
  simpleLayout: {
    headerSpaceCm: PRINT_LAYOUT_LIMITS.space.defaultHeader,
    footerSpaceCm: PRINT_LAYOUT_LIMITS.space.defaultFooter,
  },
}

/** Compares field by field: serialising two 5 MB images would take 200 ms on every change. */
export const isSameLayout = (a: PrintLayoutState, b: PrintLayoutState) =>
  a.enabled === b.enabled &&
  a.activeTab === b.activeTab &&
  isSameSide(a.header, b.header) &&
  isSameSide(a.footer, b.footer) &&
  a.simpleLayout.headerSpaceCm === b.simpleLayout.headerSpaceCm &&
  a.simpleLayout.footerSpaceCm === b.simpleLayout.footerSpaceCm

/** The doctor's edits, as the layout before and after them. */
export type LayoutEdits = Record<'before' | 'after', PrintLayoutState>

/** Puts the edits on top of the latest layout, which another window may have changed. */
export function withEdits(latest: PrintLayoutState, { before, after }: LayoutEdits): PrintLayoutState {
  const side = (key: Band) => (isSameSide(before[key], after[key]) ? latest[key] : after[key])
  const space = (key: keyof SimpleLayout) =>
    (before.simpleLayout[key] === after.simpleLayout[key] ? latest : after).simpleLayout[key]
  return {
    enabled: after.enabled,
    activeTab: after.activeTab,
    header: side('header'),
    footer: side('footer'),
    simpleLayout: { headerSpaceCm: space('headerSpaceCm'), footerSpaceCm: space('footerSpaceCm') },
  }
}

/**
 * The service keeps the active tab's values only, and none while printing with them is off. The others stay as they are
 * on screen, where the doctor may return to them.
 */
export function withUnstored(stored: PrintLayoutState, shown: PrintLayoutState): PrintLayoutState {
  const hasStoredImages = [stored, shown].every(({ enabled, activeTab }) => enabled && activeTab === 'upload')
  const side = (key: Band) => (hasStoredImages || imageInEffect(stored[key]) ? stored : shown)[key]
  return {
    ...stored,
    header: side('header'),
    footer: side('footer'),
    simpleLayout: (stored.activeTab === 'simple-layout' ? stored : shown).simpleLayout,
  }
}

const isSameSide = (a: ImageSide, b: ImageSide) =>
  a.heightCm === b.heightCm &&
  a.originalImage === b.originalImage &&
  a.croppedImage === b.croppedImage &&
  JSON.stringify(a.savedCrop) === JSON.stringify(b.savedCrop)
