import { apiClient } from '#/core/requests/apiClient';
import { asRecord, textOrNull } from '#/core/values/records';

export const loadFriendCode = async () =>
  textOrNull(asRecord((await apiClient.get('/friends/code')).data.data).friendCode);
