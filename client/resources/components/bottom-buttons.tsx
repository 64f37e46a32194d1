import { Button } from '@mantine/core';
import { availableOf, type UserAction } from '#libs/user-action';

/** The actions of a page as buttons, the first of them at the far right. */
export const BottomButtons = ({ items }: { readonly items: readonly UserAction[] }) =>
  availableOf(items)
    .toReversed()
    .map(({ label, keyShortcut, callback }, index, all) => (
      <Button key={label} variant={index === all.length - 1 ? 'filled' : 'default'} title={keyShortcut} onClick={() => callback()}>
        {label}
      </Button>
    ));
