/**
 * Gives this process the names of a demo person's computer, in place of those of the machine that runs the demo.
 * It is loaded before the app with `node --import`, so it imports nothing of ours, and is no TypeScript: Node would read
 * its whole compiler for that at every start.
 */
import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';

const { DEMO_USER: firstName = 'Guest' } = process.env;
const user = { uid: -1, gid: -1, shell: null, homedir: os.homedir(), username: firstName.toLowerCase() };

Object.assign(os, { hostname: () => `${firstName}s-MacBook`, userInfo: () => user });
syncBuiltinESMExports();
