import { buildOutdated } from '../../scripts/build.mjs';

/** Tests run the built server: it starts in half the time of its sources. */
export default () => buildOutdated(['server']);
