import type { NextAnswer } from '../samples/testControls';

type Samples = { samples: string };

async function setControl({ samples }: Samples, control: string, body: object = {}): Promise<void> {
  const headers = { 'Content-Type': 'application/json' };
  const answer = await fetch(`${samples}/test/${control}`, { method: 'POST', headers, body: JSON.stringify(body) });
  if (!answer.ok) throw new Error(`The samples' control "${control}" answered ${answer.status}`);
}

/** What the samples answer next at addresses that begin with the path. */
export const planSample = (world: Samples, answer: NextAnswer) => setControl(world, 'next', answer);

export const resetSamples = (world: Samples) => setControl(world, 'reset');
