import { associations } from './_chronic-care.ts';
import { decideOnVv, type SummaryItem } from './_rule-helper.ts';

/** One payer pays a single yearly check for all three illnesses: once one is done the others aren't urgent. */
export default decideOnVv([
  {
    $testCtx: { lekarZdruzenie: associations, lekarStarostlivost: 'vseobecny', pacientZp: ['27'] },
    $mutate: (summary) => {
      const notes = ['hypertenzia', 'lipidemia', 'obezita'].flatMap((key) => {
        const note = (summary[key] as readonly SummaryItem[] | undefined)?.[0]?.poznamky?.[0];
        return note ? [note] : [];
      });
      if (notes.some(({ severity }) => severity === 1)) for (const note of notes) if (note.severity === 3) note.severity = 2;
    },
  },
]);
