import { assetUrl } from '../screen-parts'

interface Testimonial {
  quote: string
  name: string
  /** Speciality and city, joined by " · ". */
  title: string
  photo: string
}

/** Only statements that real doctors agreed to. The welcome screen shows the carousel once there is one. */
export const TESTIMONIALS: readonly Testimonial[] = []

export function TestimonialCard({ testimonial }: { testimonial: Testimonial }) {
  return (
    <figure className="relative isolate flex h-81.5 flex-col rounded-xl border bg-canvas p-6">
      <img
        src={assetUrl('quote.svg')}
        alt=""
        width={103}
        height={78}
        className="absolute top-5 right-5 -z-10"
      />
      <blockquote className="flex-1 overflow-hidden text-lg">{testimonial.quote}</blockquote>
      <figcaption className="flex items-center gap-3 border-t pt-4">
        <img src={testimonial.photo} alt="" className="size-12 rounded-full object-cover" />
        <div className="min-w-0">
          <p className="truncate font-semibold">{testimonial.name}</p>
          <p className="truncate text-ink-soft">{testimonial.title}</p>
        </div>
      </figcaption>
    </figure>
  )
}
