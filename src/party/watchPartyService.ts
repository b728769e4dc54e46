import { monotonicNow, systemClock } from '#/core/clock';
import { API_BASE_URL } from '#/core/constants';
import { reportOperationFailure } from '#/core/reports/telemetry';
import { apiClient } from '#/core/requests/apiClient';
import { getAccessToken } from '#/core/session/tokenStore';
import { shareablePoster } from './rules/shareablePoster';
import { createWatchPartyService } from './service/partyService';
import { createPartySocket } from './service/partySocket';

export const watchPartyService = createWatchPartyService({
  clock: systemClock,
  monotonicNow,
  api: apiClient,
  getAccessToken,
  shareablePoster,
  createSocket: (handlers) => createPartySocket(API_BASE_URL, handlers),
  reportConnectFailure: (code, context) =>
    reportOperationFailure('api', 'socket_connect', { type: 'failed', code }, context),
});
