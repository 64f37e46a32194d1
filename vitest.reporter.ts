import type { Reporter, TestModule } from 'vitest/node';

/** Closes the run with one plain line that any build log reader understands. */
export default class PlainTotal implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]): void {
    const count = { passed: 0, failed: errors.length, skipped: 0, pending: 0 };
    const unsteady: string[] = [];
    for (const module of modules) {
      const tests = [...module.children.allTests()];
      for (const test of tests) {
        count[test.result().state]++;
        if (test.diagnostic()?.flaky) unsteady.push(`${module.moduleId} > ${test.fullName}\n    ${test.result().errors?.[0]?.message}`);
      }
      if (module.state() === 'failed' && tests.every((test) => test.result().state !== 'failed')) count.failed++;
    }
    const skipped = count.skipped + count.pending;
    process.on('exit', () => {
      for (const test of unsteady) process.stdout.write(`\nfailed first, passed when run again: ${test}\n`);
      process.stdout.write(`\n${count.passed} passed, ${count.failed} failed${skipped ? `, ${skipped} skipped` : ''}\n`);
    });
  }
}
