import { form, needsSection } from './form.ts';
import { sender, stamp } from './options.ts';

export default form({
  id: 'z-mr-vysetrenie',
  title: 'Žiadanka o vyšetrenie magnetickou rezonanciou (MR)',
  isDisabled: needsSection(['z-mr-vysetrenie'], 'dekurz neobsahuje sekciu z-mr-vysetrenie'),
  dialog: { allowPresets: true },
  options: [sender, stamp],
});
