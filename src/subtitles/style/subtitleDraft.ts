import { useStore } from 'zustand';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { SubtitleLayout } from '#/core/settings/values/subtitleStyle';

/** Size and position during a gesture. The settings are saved once it ends. */
interface SubtitleDraft {
  layout: SubtitleLayout | null;
  active: 'size' | 'position' | null;
}

export type SubtitleDraftStore = StoreApi<SubtitleDraft>;

export const EMPTY_SUBTITLE_DRAFT: SubtitleDraft = { layout: null, active: null };

export const createSubtitleDraftStore = (): SubtitleDraftStore => createStore(() => EMPTY_SUBTITLE_DRAFT);

export const useSubtitleDraft = (store: SubtitleDraftStore): SubtitleDraft => useStore(store);
