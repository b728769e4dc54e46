import { expect, it } from 'vitest';
import { addOpenOverlay, queueOverlay } from './openOverlays';

it('opens what comes by itself one at a time, once nothing else is open', () => {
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
  expect(opened, 'the update has its turn before it is drawn').toEqual(['update']);
  const closeUpdate = addOpenOverlay();
  closeUpdate();
  expect(opened).toEqual(['update', 'report']);
  giveUp();
  expect(opened, 'what never came to be drawn holds up nobody').toEqual(['update', 'report', 'offer']);
});
