import { defineConfig } from 'vitest/config';

const PAGE_TESTS = 'src/pages/**/*.test.ts';

export default defineConfig({
  resolve: { tsconfigPaths: true },
  test: {
    silent: 'passed-only',
    fsModuleCache: true,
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
          setupFiles: ['testing/between-files.ts'],
        },
      },
      // A page's modules keep their state for the life of the page, so each file gets its own.
      { extends: true, test: { name: 'pages', include: [PAGE_TESTS] } },
    ],
  },
});
