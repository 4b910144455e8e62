import { Hono } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { StandIn } from './stand-in';

/**
 * Gives each request to the stand-in of its host. A request that no route takes, and a stand-in
 * that throws, are mistakes of ours and never a service's behaviour: both are reported.
 */
export function createRouter(
  standIns: StandIn<unknown>[],
  report: (problem: string) => void,
): (request: Request) => Promise<Response> {
  function unknownRoute({ method, url }: Request): Response {
    // A browser asks every site for its icon.
    if (new URL(url).pathname !== '/favicon.ico') report(`No stand-in answers ${method} ${url}`);
    return Response.json({ ok: false, error: 'The sandbox has no such route.' }, { status: 404 });
  }

  function crashed({ method, url }: Request, error: Error): Response {
    if (error instanceof HTTPException) return error.getResponse();
    report(`The stand-in failed on ${method} ${url}: ${error.stack}`);
    return Response.json({ ok: false, error: 'The stand-in failed.' }, { status: 500 });
  }

  const byHost = new Map<string, Hono>();
  for (const { hosts, routes } of standIns) {
    for (const host of hosts) {
      const app = byHost.get(host) ?? new Hono();
      app.notFound((context) => unknownRoute(context.req.raw));
      app.onError((error, context) => crashed(context.req.raw, error));
      byHost.set(host, app.route('/', routes));
    }
  }
  return async (request) => byHost.get(new URL(request.url).hostname)?.fetch(request) ?? unknownRoute(request);
}
