import type { Ref } from 'react';

interface IconProps {
  readonly name: string | undefined;
  readonly className?: string;
  readonly ref?: Ref<HTMLElement>;
}

/** A Material icon beside a text that tells the same. */
export const Icon = ({ name, className = '', ref }: IconProps) => (
  <span ref={ref} className={`icon ${className}`.trim()} aria-hidden="true">
    {name}
  </span>
);
