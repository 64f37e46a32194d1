/** Our own icons: lines in a box of 24 by 24. */
const icons: Readonly<Record<string, string>> = {
  pills: 'M13 8A5 5 0 1 1 3 8A5 5 0 0 1 13 8zM4.5 11.5l7-7M21 16a5 5 0 1 1-10 0a5 5 0 0 1 10 0zM11 16h10',
  capsules: 'M4.9 12.4l7.5-7.5a4.75 4.75 0 0 1 6.7 6.7l-7.5 7.5a4.75 4.75 0 0 1-6.7-6.7zM8.6 8.6l6.7 6.7',
  syringe: 'M14 6L5 15v4h4L18 10M12 4l8 8M5 19l-3 3M16 8l4-4M18 2l4 4M9 11l2 2',
  'band-aid': 'M5 7h14a3 3 0 0 1 3 3v4a3 3 0 0 1-3 3H5a3 3 0 0 1-3-3v-4a3 3 0 0 1 3-3zM8 7v10M16 7v10M11 10.5h2M11 13.5h2',
  'fill-drip': 'M7 2h10v7a5 5 0 0 1-10 0zM7 7h10M12 14v3M12 18.5c2 2 1.5 4 0 4s-2-2 0-4z',
  'eye-dropper': 'M15.5 6.5l2-2a2.1 2.1 0 0 1 3 3l-2 2M13 5l7 7M14.5 7.5L7 15v3h3l7.5-7.5M4.5 18.5c2 2 1.5 4 0 4s-2-2 0-4z',
  'utensil-spoon': 'M20 4A5 3.6 -45 0 1 13 11A5 3.6 -45 0 1 20 4zM13 11L3 21',
};

interface VeskIconProps {
  readonly icon: string;
  readonly width?: number;
  readonly height?: number;
  readonly className?: string;
}

/** An icon of our own set; nothing for a name that it lacks. */
export function VeskIcon({ icon, width = 30, height = 30, className = '' }: VeskIconProps) {
  const lines = icons[icon];
  if (!lines) {
    console.error(`vesk-icon: unknown icon ${icon}`);
    return null;
  }
  return (
    <span className={`iconify ${className}`.trim()}>
      <svg
        aria-hidden="true"
        width={width}
        height={height}
        viewBox="0 0 24 24"
        fill="none"
        stroke="currentColor"
        strokeWidth={2}
        strokeLinejoin="round"
      >
        <path d={lines} />
      </svg>
    </span>
  );
}
