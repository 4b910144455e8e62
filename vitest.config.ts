import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

const PAGE_TESTS = 'src/pages/**/!(*.zone).test.ts';

/** They take a minute or more each. A fresh checkout starts large files first, and would end with these alone. */
const LONG = /\/(junk|simulation|payslips)\.test\.ts$/;

class LongFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => Number(LONG.test(moduleId));
    return (await super.sort(files)).sort((a, b) => isLong(b) - isLong(a));
  }
}

export default defineConfig({
  resolve: { tsconfigPaths: true },
  test: {
    silent: 'passed-only',
    fsModuleCache: true,
    sequence: { sequencer: LongFirst },
    // Tests wait on conditions, never on the time; these limits only end one that hangs.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'core',
          include: ['{src,sandbox,testing,scripts}/**/*.test.ts'],
          exclude: [PAGE_TESTS],
          // A core forgets everything when it stops, so a worker loads its modules once for all its files.
          isolate: false,
          globalSetup: 'testing/global-setup.ts',
          setupFiles: ['testing/between-files.ts'],
        },
      },
      // A page's modules keep their state for the life of the page, so each file gets its own. A thread costs half of what
      // a process does, but cannot change its time zone: a `.zone.test.ts` runs with the core's.
      {
        extends: true,
        test: { name: 'pages', include: [PAGE_TESTS], pool: 'threads', setupFiles: ['testing/day-of-pages.ts'] },
      },
    ],
  },
});
