import { labRequest } from './lab-request.ts';

await labRequest();
