/** How much lighter or darker than the base colour each shade is, as a fraction of HSL lightness. */
const shadeOffsets = {
  100: 0.35,
  200: 0.25,
  300: 0.15,
  400: 0.08,
  500: 0,
  600: -0.05,
  700: -0.15,
  800: -0.25,
  900: -0.35,
}

type Rgb = [red: number, green: number, blue: number]

/** The colour as "#" and six lower-case hex digits, or null if the string is not such a colour. */
export function normaliseHexColour(text: string | undefined): string | null {
  // Shorthand such as "#abc" fails, as does a missing colour, which is read as an empty string.
  const digits = /^#?([0-9a-f]{6})$/i.exec(text?.trim() ?? '')?.[1]
  return digits ? `#${digits.toLowerCase()}` : null
}

/**
 * Needs the leading "#", as the pairs start at 1, 3 and 5: "#0b6b72" gives [11, 107, 114].
 */
const toRgb = (hex: string) => [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16)) as Rgb

/**
 * Padding keeps two digits for each channel: 11 becomes "0b", not "b". Channels must be whole
 * numbers from 0 to 255.
 */
const toHex = (rgb: Rgb) => `#${rgb.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`

/**
 * Hue is in whole degrees from 0 to 359; saturation and lightness run from 0 to 1.
 */
function toHsl([red, green, blue]: Rgb) {
  const [r, g, b] = [red / 255, green / 255, blue / 255]
  const max = Math.max(r, g, b)
  const min = Math.min(r, g, b)
  const spread = max - min
  const lightness = (max + min) / 2
  // A grey has no hue, and going on would divide by zero for it.
  if (spread === 0) return { hue: 0, saturation: 0, lightness }
  const saturation = spread / (1 - Math.abs(2 * lightness - 1))
  // Adding 6 before the remainder keeps reds that lean to blue positive: #b32c90 gives about
  // -0.74, then 5.26, which is a hue of 316.
  const sixth =
    max === r ? ((g - b) / spread + 6) % 6 : max === g ? (b - r) / spread + 2 : (r - g) / spread + 4
  return { hue: Math.round(sixth * 60) % 360, saturation, lightness }
}

/**
 * All three channels follow one curve, shifted by their offsets. `reach` shrinks to 0 at black and
 * white, so no channel leaves 0 to 255.
 */
function fromHsl(hue: number, saturation: number, lightness: number): Rgb {
  const reach = saturation * Math.min(lightness, 1 - lightness)
  const channel = (offset: number) => {
    const position = (offset + hue / 30) % 12
    return Math.round(255 * (lightness - reach * Math.max(-1, Math.min(position - 3, 9 - position, 1))))
  }
  return [channel(0), channel(8), channel(4)]
}

/**
 * Weighs the channels by how bright they look: yellow scores 0.886 and gets dark text.
 */
const contrastColour = ([r, g, b]: Rgb) =>
  (0.299 * r + 0.587 * g + 0.114 * b) / 255 > 0.6 ? '#0d1f24' : '#ffffff'

/** The whole primary palette as CSS properties, made from one colour ("#" and six digits). */
export function primaryPalette(colour: string): Record<string, string> {
  const { hue, saturation, lightness } = toHsl(toRgb(colour))
  // Clamped, as a light or dark base would otherwise leave the range: white plus 0.35 stays 1.
  const shade = (step: keyof typeof shadeOffsets) =>
    toHex(fromHsl(hue, saturation, Math.min(1, Math.max(0, lightness + shadeOffsets[step]))))
  const shades = Object.keys(shadeOffsets).map((step) => [
    `--color-primary-${step}`,
    shade(Number(step) as keyof typeof shadeOffsets),
  ])
  // Rounding the hue can shift this slightly from the given colour: #b32c90 becomes #b32c8f. The
  // tints use the given colour itself.
  const base = shade(500)
  const contrast = contrastColour(toRgb(base))
  const tint = (strength: number) => `rgb(${toRgb(colour).join(' ')} / ${strength})`
  return {
    ...(Object.fromEntries(shades) as Record<string, string>),
    '--color-primary': base,
    '--color-primary-background-default': base,
    '--color-border-primary-ring': base,
    '--color-foreground-primary-default': shade(700),
    '--color-background-primary-strong': shade(300),
    '--color-primary-foreground': contrast,
    '--color-foreground-on-primary': contrast,
    '--color-background-primary-default': tint(0.04),
    '--color-background-primary-subtle': tint(0.28),
  }
}
