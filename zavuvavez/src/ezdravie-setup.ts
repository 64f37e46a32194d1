export { cis256 } from './ezdravie-lists.ts';
