/*
 * Draws a small imitation of the printed page: the letterhead bands at the top and bottom, with a
 * fixed sample prescription between them. Whatever varies comes from the layout state passed in,
 * and nothing is kept or changed here. With `enabled` off, both bands are left out and the sample
 * takes the whole sheet. Otherwise each band shows an image or a placeholder, depending on the
 * active tab, at a height in proportion to the sheet.
 */
import { ImageUp } from 'lucide-react'
import { memo } from 'react'
import { cn } from '@/core/ui'
import { PRINT_LAYOUT_LIMITS } from './limits'
import { imageInEffect, type Band, type PrintLayoutState } from './state'

const { page } = PRINT_LAYOUT_LIMITS

/** A sample prescription on an A4 sheet with the given letterhead. */
export const A4Preview = memo(function A4Preview({
  state,
  className,
}: {
  state: PrintLayoutState
  className?: string
}) {
  return (
    <figure className={cn('@container mx-auto w-full max-w-95', className)}>
      <figcaption className="mb-2 flex justify-between text-xs text-ink-soft">
        <span className="font-medium">A4 Preview</span>
        <span>
          {page.width} × {page.height} cm
        </span>
      </figcaption>
      {/* Paper is white in every theme. Text is sized to the sheet, so that the preview scales as a whole. */}
      <div
        data-theme="doctor-light"
        className="relative overflow-hidden border bg-[white] text-[2.8cqw] leading-normal shadow-card"
        style={{ aspectRatio: `${page.width} / ${page.height}` }}
      >
        <div className="absolute inset-0 flex flex-col">
          {state.enabled && <PreviewBand band="header" state={state} />}
          <SamplePrescription />
          {state.enabled && <PreviewBand band="footer" state={state} />}
        </div>
      </div>
    </figure>
  )
})

/** Fills its box, anchored to the edge of the page that the band touches. */
export function BandImage({ band, source }: { band: Band; source: string }) {
  // `object-cover` fills the box without distorting the image and cuts off what does not fit. The
  // anchor decides which part goes: a header that is too tall loses its lower edge, a footer its
  // upper edge.
  return (
    <img
      src={source}
      alt={band === 'header' ? 'Letterhead header' : 'Letterhead footer'}
      // Every load must use CORS: a cached plain load could not be cropped.
      crossOrigin="anonymous"
      className={cn('size-full object-cover', band === 'header' ? 'object-top' : 'object-bottom')}
    />
  )
}

/**
 * The tab in use decides both the height and the content. An image that is still in the state is
 * not drawn on the simple tab, where the paper already has its letterhead.
 */
function PreviewBand({ band, state }: { band: Band; state: PrintLayoutState }) {
  const isUpload = state.activeTab === 'upload'
  // The key is put together from the band's name, so the fields of `SimpleLayout` must keep the
  // form `headerSpaceCm` and `footerSpaceCm`.
  const heightCm = isUpload ? state[band].heightCm : state.simpleLayout[`${band}SpaceCm`]
  const image = isUpload ? imageInEffect(state[band]) : null
  // The height is a share of the sheet, so it holds at any preview size: 6 cm of 29.7 cm gives
  // about 20.2%. `shrink-0` keeps the sample from squeezing the band.
  return (
    <div className="shrink-0 overflow-hidden" style={{ height: `${(heightCm / page.height) * 100}%` }}>
      {image ? (
        <BandImage band={band} source={image} />
      ) : (
        <div
          className={cn(
            'flex size-full items-center justify-center gap-[0.5em] border-dashed border-line-strong bg-sunken text-ink-soft',
            band === 'header' ? 'border-b' : 'border-t',
          )}
        >
          {isUpload && <ImageUp aria-hidden className="size-[1.3em]" />}
          {isUpload
            ? `Upload your ${band} image`
            : `${band === 'header' ? 'Header' : 'Footer'} Space (${heightCm.toFixed(1)}cm)`}
        </div>
      )}
    </div>
  )
}

/**
 * The labels, like the medicine names and advice below, also serve as React keys, so they must
 * differ within their list.
 */
const PATIENT_LINE = [
  ['Patient:', 'Ravi Sample'],
  ['Age:', '35Y'],
  ['Sex:', 'M'],
  ['Date:', '14/5/2026'],
]
const MEDICINES = [
  ['1. Tab. Paracetamol 500mg', '1-0-1 × 5 days (After food)'],
  ['2. Cap. Omeprazole 20mg', '1-0-0 × 7 days (Before food)'],
  ['3. Syp. Ascoril LS', '2 tsp - TID × 5 days'],
  ['4. Tab. Cetirizine 10mg', '0-0-1 × 5 days (At bedtime)'],
]
const ADVICE = ['Drink plenty of fluids', 'Adequate rest', 'Follow up after 5 days']

/**
 * Takes the height that the bands leave and hides what overflows, so tall bands cut off the end of
 * the sample. With both spaces at their 10 cm maximum, 9.7 cm remain.
 */
function SamplePrescription() {
  return (
    <div className="min-h-0 flex-1 space-y-[0.7em] overflow-hidden px-[2em] py-[1.2em]">
      <p className="flex justify-between border-b pb-[0.6em]">
        {PATIENT_LINE.map(([label, value]) => (
          <span key={label}>
            <b className="font-semibold">{label}</b> {value}
          </span>
        ))}
      </p>
      <p className="text-[1.7em] leading-none">℞</p>
      {MEDICINES.map(([name, dosage]) => (
        <p key={name}>
          <span className="block font-medium">{name}</span>
          <span className="block pl-[1.1em] text-ink-soft">{dosage}</span>
        </p>
      ))}
      <div className="rounded-xs border px-[0.9em] py-[0.5em]">
        <p className="font-semibold">Advice:</p>
        <ul className="list-inside list-disc text-ink-soft">
          {ADVICE.map((point) => (
            <li key={point}>{point}</li>
          ))}
        </ul>
      </div>
    </div>
  )
}
