/*
 * Renders with the assumed network until watchNetwork, subscribed once per mount, reports a state.
 */
import { useEffect, useState } from 'react';
import { ASSUMED_NETWORK, type NetworkState, watchNetwork } from './network';

export function useNetworkStatus(): NetworkState {
  const [state, setState] = useState(ASSUMED_NETWORK);
  useEffect(() => watchNetwork(setState), []);
  return state;
}
