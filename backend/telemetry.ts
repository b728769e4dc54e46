import { Hono } from 'hono';
import { AnyObject, readBody } from './http/body';

export interface TelemetryReport {
  kind: string;
  body: Record<string, unknown>;
}

const REPORT_KINDS = ['event', 'playback-error', 'launch', 'start'];

/** Accepts the app's error reports. They are discarded unless a test passes `onReport`. */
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
