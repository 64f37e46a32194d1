import { createRunProgram, type RunProgram } from '#run-program';
import type { Dialogs } from '#shell/types';

/** The operating system as the desktop's facilities see it; tests put another one in its place. */
export interface System {
  readonly platform: NodeJS.Platform;
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly run: RunProgram;
}

/** The one that the program runs on. */
export const computer: System = { platform: process.platform, environment: process.env, run: createRunProgram(process.env) };

/** A message box whose closing is decided: `cancel` is always one of the buttons. */
export type MessageBox = Parameters<Dialogs['message']>[0] & { readonly cancel: number };
export type OpenOptions = Parameters<Dialogs['open']>[0];
export type SaveOptions = Parameters<Dialogs['save']>[0];

/** One way of showing dialogs. What can't be shown is an error: nobody answered, so no answer is made up. */
export interface DialogMaker extends Omit<Dialogs, 'message'> {
  message(box: MessageBox): Promise<number>;
}

/** Runs a program whose failure is an error with the program's own words. */
export async function mustRun(system: System, file: string, args: readonly string[], options?: Parameters<RunProgram>[2]): Promise<string> {
  const { code, output, errors } = await system.run(file, args, options);
  if (code !== 0) throw new Error(errors.trim() || output.trim() || `${file}: ${code}`);
  return output;
}
