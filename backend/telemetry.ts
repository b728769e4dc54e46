import { Hono } from 'hono';
import { AnyObject, readBody } from './http/body';

export interface TelemetryReport {
  kind: string;
  body: Record<string, unknown>;
}

const REPORT_KINDS = ['event', 'playback-error', 'launch', 'start'];

/** Takes the app's reports of faults. Nobody reads them here, so they go nowhere unless someone listens. */
export function telemetryRoutes(onReport: (report: TelemetryReport) => void = () => {}) {
  const routes = new Hono();
  for (const kind of REPORT_KINDS) {
    routes.post(`/${kind}`, async (context) => {
      onReport({ kind, body: await readBody(context, AnyObject) });
      return context.body(null, 204);
    });
  }
  return routes;
}
