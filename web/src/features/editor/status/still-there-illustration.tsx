/**
 * Draws a microphone with a question mark beside it on a rounded tile, in the theme's warning
 * colours. The drawing keeps its 120-unit grid whatever `size` is, so the strokes scale along, and
 * screen readers skip it.
 */
export function StillThereIllustration({ size = 64 }: { size?: number }) {
  return (
    <svg aria-hidden width={size} height={size} viewBox="0 0 120 120" fill="none" strokeLinecap="round">
      <rect
        x="1"
        y="1"
        width="118"
        height="118"
        rx="24"
        strokeWidth="2"
        className="fill-warning-soft stroke-warning-line"
      />
      <g strokeWidth="5" className="stroke-warning">
        <rect x="45" y="32" width="22" height="40" rx="11" />
        <path d="M35 60a21 21 0 0 0 42 0M56 81v13M45 94h22" />
      </g>
      <circle cx="92" cy="28" r="17" className="fill-warning" />
      <path
        d="M87 23.5a5.2 5.2 0 1 1 7.5 4.7c-1.6.8-2.5 1.7-2.5 3.3M92 37.5v.1"
        strokeWidth="3.5"
        className="stroke-warning-soft"
      />
    </svg>
  )
}
