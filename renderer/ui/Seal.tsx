/** The app's logo, a seal: the first syllable of the name, which also reads as a sun above a desk. */
export const Seal = ({ size = 16 }: { size?: number }) => (
  <svg className="seal" viewBox="0 0 24 24" width={size} height={size} aria-hidden="true">
    <path
      fill="var(--seal-fill)"
      d="M2.6 1.3 12 .9l9.5.5 1.4 1 .3 9.7-.4 9.5-1.1 1.3-9.6.4-9.6-.5-1.3-1.1L.8 12l.5-9.5z"
    />
    <g fill="none" stroke="#fbf6ec" strokeWidth="2.1" strokeLinecap="square">
      <circle cx="12" cy="8.6" r="3.5" />
      <path d="M12 14.2v3.1M5.6 18.3h12.8" />
    </g>
  </svg>
)
