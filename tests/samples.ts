import type { NextAnswer } from '../samples/knobs';

type Samples = { samples: string };

async function turnKnob({ samples }: Samples, knob: string, body: object = {}): Promise<void> {
  const headers = { 'Content-Type': 'application/json' };
  const answer = await fetch(`${samples}/test/${knob}`, { method: 'POST', headers, body: JSON.stringify(body) });
  if (!answer.ok) throw new Error(`The samples' knob "${knob}" answered ${answer.status}`);
}

/** What the samples answer next at addresses that begin with the path. */
export const planSample = (world: Samples, answer: NextAnswer) => turnKnob(world, 'next', answer);

export const resetSamples = (world: Samples) => turnKnob(world, 'reset');
