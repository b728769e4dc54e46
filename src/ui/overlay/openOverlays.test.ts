import { expect, it } from 'vitest';
import { addOpenOverlay, queueOverlay } from './openOverlays';

it('opens queued overlays one at a time, once no other is open', () => {
  const opened: string[] = [];
  const wait = (name: string) => queueOverlay(() => opened.push(name));
  const closeMenu = addOpenOverlay();
  const closeDialog = addOpenOverlay();
  wait('update');
  const withdraw = wait('expired question');
  const giveUp = wait('report');
  wait('offer');
  closeMenu();
  expect(opened).toEqual([]);
  withdraw();
  closeDialog();
  expect(opened, 'the update is opened, but not rendered yet').toEqual(['update']);
  const closeUpdate = addOpenOverlay();
  closeUpdate();
  expect(opened).toEqual(['update', 'report']);
  giveUp();
  expect(opened, 'an overlay that was never rendered does not block the queue').toEqual(['update', 'report', 'offer']);
});
