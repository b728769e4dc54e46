/*
 * Creates the app's single winter store from the real storage, network and clock, and exposes its
 * methods and a hook that reads it.
 */
import { useStore } from 'zustand';
import { apiClient } from '#/core/requests/apiClient';
import { storage } from '#/core/storage';
import { onAppStateChange } from '#/platform/device/appState';
import { createWinterSeason, type WinterSnapshot } from './winterStore';

const winter = createWinterSeason({
  storage,
  // May reject: the store catches the failure and falls back to its cached season.
  async fetchSeason() {
    const response = await apiClient.get('/config/season', { timeout: 10_000 });
    return { season: response.data.data, date: response.headers.date };
  },
  onAppStateChange,
  now: Date.now,
});

export const startWinterSeason = winter.start;
export const winterToday = winter.today;
export const setWinterRender = winter.setRender;
export const dismissWinterToast = winter.dismissToast;

export function useWinter(): WinterSnapshot {
  return useStore(winter.store);
}
