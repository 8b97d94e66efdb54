export interface BandLimits {
  min: number
  /** Bounds the slider and the height that an image suggests. */
  max: number
  /** Bounds a stored height, which may exceed what the slider offers. */
  savedMax: number
  default: number
  step: number
  /** The recommended aspect ratio of a crop. */
  cropRatio: number
}

/** All lengths are centimetres. */
export const PRINT_LAYOUT_LIMITS = {
  page: { width: 21, height: 29.7 },
  header: { min: 2, max: 6, savedMax: 8, default: 6, step: 0.1, cropRatio: 6.2 },
  footer: { min: 1.5, max: 6, savedMax: 8, default: 3, step: 0.1, cropRatio: 6.2 },
  space: { min: 1, max: 10, step: 0.5, defaultHeader: 4, defaultFooter: 3 },
  acceptedImageTypes: 'image/png,image/jpeg,image/jpg',
  maxImageMegabytes: 5,
  /** The width of the page at 300 DPI. */
  pageWidthPixels: 2480,
  presets: [
    { id: 'compact', label: 'Compact', header: 2, footer: 1.5 },
    { id: 'standard', label: 'Standard', header: 4, footer: 3 },
    { id: 'large', label: 'Large', header: 6, footer: 4 },
  ],
  tips: [
    'Use high resolution images (300 DPI) for crisp print',
    'Header: 2480 × 708 px • Footer: 2480 × 354 px',
    'A4 page width is 21 cm',
  ],
  simpleLayoutHint:
    'Use Simple Layout Control when you have pre-printed letterheads with clinic branding already on the paper.',
} as const

export const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))
