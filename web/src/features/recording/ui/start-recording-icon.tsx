/** A microphone between two sound waves, in the current text colour. */
export function StartRecordingIcon({ width = 29, height = 22 }: { width?: number; height?: number }) {
  return (
    <svg
      viewBox="0 0 29 22"
      width={width}
      height={height}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.75}
      strokeLinecap="round"
      aria-hidden
      // Buttons give their icons one size; this one is wider.
      className="size-auto"
    >
      <rect x={11.25} y={2} width={6.5} height={11} rx={3.25} fill="currentColor" stroke="none" />
      <path d="M8.5 10a6 6 0 0 0 12 0M14.5 16v4" />
      <path d="M4.5 7.5v5M1.25 9v2M24.5 7.5v5M27.75 9v2" />
    </svg>
  )
}
