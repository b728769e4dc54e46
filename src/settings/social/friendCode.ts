import { apiClient } from '#/core/requests/apiClient';
import { asRecord, textOrNull } from '#/core/values/records';

/** Loads the user's own friend code. */
export const loadFriendCode = async () =>
  textOrNull(asRecord((await apiClient.get('/friends/code')).data.data).friendCode);
