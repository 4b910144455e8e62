/** Pages leave out the year of a day in the current one, so their tests all run as of one day. */
import { beforeEach, vi } from 'vitest';

const setDay = () => void vi.setSystemTime('2026-10-15T10:00:00.000Z');

setDay();
beforeEach(setDay);
