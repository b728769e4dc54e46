import { type ReactNode, useState } from 'react';
import { createHolder } from '#/core/holder';
import { createDownloadsState, type DownloadsState } from './downloadsState';

const holder = createHolder<DownloadsState>('useDownloads must be used within DownloadProvider');

export const useDownloads = holder.useHolder;
export const useDownloadsStore = holder.useHolderStore;

export function DownloadProvider({ children }: { children: ReactNode }) {
  const [store] = useState(createDownloadsState);
  return <holder.HolderProvider store={store}>{children}</holder.HolderProvider>;
}
