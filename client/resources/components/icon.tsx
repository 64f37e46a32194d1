interface IconProps {
  readonly name: string | undefined;
  readonly className?: string;
}

/** A Material icon beside a text that tells the same. */
export const Icon = ({ name, className = '' }: IconProps) => (
  <span className={`icon ${className}`.trim()} aria-hidden="true">
    {name}
  </span>
);
