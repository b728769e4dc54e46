import type { PlannedResponse } from '../samples/testControls';

type Samples = { samples: string };

async function setControl({ samples }: Samples, control: string, body: object = {}): Promise<void> {
  const headers = { 'Content-Type': 'application/json' };
  const response = await fetch(`${samples}/test/${control}`, { method: 'POST', headers, body: JSON.stringify(body) });
  if (!response.ok) throw new Error(`The samples' control "${control}" answered ${response.status}`);
}

/** Plans the samples' next responses for paths with this prefix. */
export const planSample = (world: Samples, response: PlannedResponse) => setControl(world, 'next', response);

export const resetSamples = (world: Samples) => setControl(world, 'reset');
