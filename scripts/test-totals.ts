import type { Reporter, TestModule } from 'vitest/node';

const listed = 15;

/** Ends the run with one plain line, which a CI reads without knowing the test runner. Above it stand the slowest files, and the tests that passed only at another try: each hides a race. */
export default class TestTotals implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const count = { passed: 0, failed: 0, skipped: 0, pending: 0 };
    for (const module of modules) {
      for (const test of module.children.allTests()) {
        count[test.result().state] += 1;
        if (test.diagnostic()?.flaky) console.log(`not at the first try: ${test.fullName}`);
      }
      if (module.state() === 'failed' && module.errors().length > 0) count.failed += 1;
    }
    if (modules.length > listed) {
      const slowest = modules.toSorted((one, other) => secondsOf(other) - secondsOf(one));
      for (const module of slowest.slice(0, listed)) {
        console.log(`${secondsOf(module).toFixed(1).padStart(6)} s  ${module.relativeModuleId}`);
      }
    }
    console.log(`${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped`);
  }
}

const secondsOf = (module: TestModule): number => module.diagnostic().duration / 1000;
