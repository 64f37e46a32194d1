import { liekovaForma } from 'shared/cs/practice';
import { idsOf, propsOf, type SearchItem } from 'shared/search-result';
import { sessionInfo } from '#configs/session-info';

/** How results look, by their class. */
export interface ClassStyle {
  /** A Material icon. */
  readonly icon?: string | ((item: SearchItem) => string);
  /** A small second icon, by its name in our own set. */
  readonly secIconCallback?: (item: SearchItem) => string | undefined;
  readonly iconWarningColor?: (item: SearchItem) => string;
}

const capitals = (value: unknown) => (typeof value === 'string' ? value : '').toUpperCase();

/** The icon of a drug's form. The drug database writes forms in several words: "tbl flm", "gtt oph". */
function iconOfForm(item: SearchItem): string | undefined {
  const form = capitals(idsOf(item).f);
  if (!form) return undefined;
  return liekovaForma.find(([codes]) => [codes].flat().some((code) => form.includes(code)))?.[1];
}

const iconOfTemplate = (item: SearchItem) => {
  const { hide, source } = propsOf(item);
  return hide ? 'visibility_off' : source ? 'copyright' : 'picture_in_picture';
};

export const classStyling: Readonly<Record<string, ClassStyle>> = {
  pacient: { icon: 'perm_identity' },
  pzs: { icon: 'present_to_all' },
  lekar: { icon: 'contact_phone' },
  atc: { icon: 'settings_input_component' },
  liek: {
    secIconCallback: iconOfForm,
    iconWarningColor: (item) => (capitals(propsOf(item).vnl) === 'RB' ? 'warn' : ''),
  },
  diagnoza: { icon: 'announcement' },
  mesto: { icon: 'my_location' },
  psc: { icon: 'my_location' },
  vykon: { icon: 'class' },
  drg: { icon: 'airline_seat_recline_extra' },
  vysetrenie: { icon: 'airplay' },
  stat: { icon: 'language' },
  print: { icon: 'print' },
  action: { icon: 'play_circle_outline' },
  zdroj: { icon: 'devices' },
  vzor: { icon: iconOfTemplate },
  maska: { icon: 'filter_list' },
  potravina: { icon: 'shopping_basket' },
  zz_session: { icon: (item) => sessionInfo({ type: String(propsOf(item).type) } as never, 'type-icon') ?? '' },
  zz_section: { icon: 'list' },
  napoveda: { icon: 'help_outline' },
  video: { icon: 'video_library' },
  informacie: { icon: 'description' },
  link: { icon: 'open_in_browser' },
};
