import type { Hono } from 'hono';

/** One outside service, played inside the sandbox. */
export interface StandIn<Handle> {
  /** The host names it answers for. */
  hosts: readonly string[];
  /** Its routes. A request that matches none is recorded as unknown, which fails the test. */
  routes: Hono;
  /** What tests and the demo steer it with. It appears on the sandbox under the stand-in's name. */
  handle: Handle;
  /** For a relay: the status with which it answers a CONNECT to `target`. With 200 the tunnel opens. */
  admitTunnel?(target: string, authorization: string): number;
}

/** What the sandbox gives each stand-in when it is made. */
export interface StandInContext {
  /**
   * State that outlives a restart of `npm start`. Change the answered object in place; the sandbox
   * saves it. It may hold plain data, Maps, Sets and byte arrays, but no functions, class instances
   * or key objects. Asking again for the same name answers the same object.
   */
  keep<State extends object>(name: string, initial: () => State): State;
  /**
   * Wraps a wait for something other than the machine (a long poll, a person's answer), so that a
   * test which waits for the traffic to settle does not wait for this request.
   */
  park<Value>(request: Request, until: Promise<Value>): Promise<Value>;
}
