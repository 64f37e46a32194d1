/** A step of the history. What it can't undo or redo is passed over. */
export interface UndoCommand {
  undo?(): void;
  redo?(): void;
}

/** A history of commands, oldest first, with the place that undo and redo have reached in it. */
export class UndoManager<Command extends UndoCommand = UndoCommand> {
  commands: Command[] = [];
  /** The last command done; -1 when all are undone. */
  index = -1;
  /** The most commands kept; 0 keeps all. */
  limit = 0;
  /** A command is being undone or redone: what it changes is no new command. */
  isExecuting = false;
  /** Told after each change of the history or the place. */
  callback: (() => void) | undefined;

  setLimit(limit: number): void {
    this.limit = limit;
  }
  setCallback(callback: () => void): void {
    this.callback = callback;
  }

  /** Records a command, in place of the last one if asked. What had been undone can't be redone any more. */
  add(command: Command, replaceLast = false): this {
    if (this.isExecuting) return this;
    const kept = this.commands.slice(0, replaceLast ? Math.max(this.index, 0) : this.index + 1);
    const all = [...kept, command];
    this.commands = this.limit ? all.slice(-this.limit) : all;
    this.index = this.commands.length - 1;
    this.callback?.();
    return this;
  }

  hasUndo(): boolean {
    return this.index >= 0;
  }
  hasRedo(): boolean {
    return this.index < this.commands.length - 1;
  }

  /** While the command runs, `index` still names it. */
  undo(): this {
    return this._execute(this.commands[this.index], 'undo', -1);
  }
  redo(): this {
    return this._execute(this.commands[this.index + 1], 'redo', 1);
  }

  private _execute(command: Command | undefined, operation: 'undo' | 'redo', step: -1 | 1): this {
    if (!command) return this;
    this.isExecuting = true;
    try {
      command[operation]?.();
    } finally {
      this.isExecuting = false;
    }
    this.index += step;
    this.callback?.();
    return this;
  }

  clear(): void {
    if (this.commands.length === 0) return;
    this.commands = [];
    this.index = -1;
    this.callback?.();
  }
}
