/** Test files share their process and its modules. What a file leaves there without a core of its own ends with it. */
import { afterAll, vi } from 'vitest';
import { endRun } from '#core/base/lifecycle';
import { cancelAllTimers, setClock, systemClock } from '#shared/clock';

afterAll(() => {
  cancelAllTimers();
  setClock(systemClock);
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  endRun((error) => {
    throw error;
  });
});
