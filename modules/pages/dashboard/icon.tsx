/** A picture beside a text; the text tells the same. */
export const Icon = ({ name }: { name: string }) => (
  <span className="icon" aria-hidden="true">
    {name}
  </span>
);
