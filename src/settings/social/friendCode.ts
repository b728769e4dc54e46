import { apiClient } from '#/core/requests/apiClient';
import { asRecord, textOrNull } from '#/core/values/records';

/** The user's own, which friends add them by. */
export const loadFriendCode = async () =>
  textOrNull(asRecord((await apiClient.get('/friends/code')).data.data).friendCode);
