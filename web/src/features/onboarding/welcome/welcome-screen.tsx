/*
 * Greets the user with a clip and a short pitch, and leads to the preferences when the start
 * button is pressed. The layout depends on the testimonials: without any, clip and text stand side
 * by side, otherwise they are stacked beside the carousel.
 */
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { telemetry } from '@/core/telemetry'
import { useOnboardingScreen, useOnboardingV2 } from '../flow'
import { assetUrl, Headline } from '../screen-parts'
import { TestimonialCard, TESTIMONIALS } from './testimonials'
import { TestimonialCarousel } from './testimonial-carousel'

export function WelcomeScreen() {
  const { goTo } = useOnboardingV2()
  // Passes neither a back nor a skip action, so the start button is the one action this screen
  // registers.
  useOnboardingScreen(AnalyticsEvent.SCRIBEWEB_ONBOARD_WELCOME, {
    primaryAction: {
      label: 'Get started',
      subLabel: 'Takes less than a minute',
      onClick() {
        telemetry.track({
          name: AnalyticsEvent.SCRIBEWEB_ONBOARD_WELCOME_CLICKS,
          type: AnalyticsEventType.SETUP,
        })
        goTo('preferences')
      },
    },
  })

  // The video lies over the image, which therefore shows until the video has a frame to paint and
  // stays when reduced motion hides the video. The fixed aspect ratio reserves the space before
  // either loads. Browsers generally allow autoplay only for muted video.
  const clip = (
    <div className="relative aspect-[1024/660] overflow-hidden rounded-xl border shadow-card">
      <img
        src={assetUrl('consultation.webp')}
        alt="Doctor consulting a patient"
        className="size-full object-cover"
      />
      <video
        aria-hidden
        src={assetUrl('patient-doc-visit_1.mp4')}
        autoPlay
        loop
        muted
        playsInline
        preload="auto"
        className="absolute inset-0 size-full object-cover motion-reduce:hidden"
      />
    </div>
  )
  const text = (
    <div className="space-y-3">
      <Headline>
        Less time on notes.
        <br />
        More time with patients.
      </Headline>
      <p className="text-base text-ink-soft">
        NalvoScribe listens to your consultations and writes structured notes for you – automatically.
      </p>
    </div>
  )

  if (!TESTIMONIALS.length)
    return (
      <div className="grid items-center gap-8 md:grid-cols-[4fr_3fr]">
        {clip}
        {text}
      </div>
    )
  // Below the `md` breakpoint the carousel is hidden, leaving just the clip and text.
  return (
    <div className="grid items-center gap-10 md:grid-cols-2">
      <div className="space-y-5">
        {clip}
        {text}
      </div>
      <TestimonialCarousel
        className="max-md:hidden"
        items={TESTIMONIALS}
        renderItem={(testimonial) => <TestimonialCard testimonial={testimonial} />}
      />
    </div>
  )
}
