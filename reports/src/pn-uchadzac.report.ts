import { sickLeave } from './sick-leave.ts';

await sickLeave({ isEmployed: false });
