import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { requireField } from '#/core/requests/backendResponse';
import { asRecord } from '#/core/values/records';

/** Changing the PIN requires the current PIN or the account's password. */
export interface PinProof {
  currentPin?: string;
  accountPassword?: string;
}

const proofBody = ({ currentPin, accountPassword }: PinProof) => ({
  ...(currentPin && { currentPin }),
  ...(accountPassword && { accountPassword }),
});

/** The backend needs the active profile, since a kid's may not change the PIN. */
const profileHeaders = (profileId: string | undefined) => (profileId ? { headers: { 'X-Profile-Id': profileId } } : {});

/** The parental PIN, which all profiles of an account share. */
export function createPinService(api: ApiClient) {
  return {
    async hasPin(): Promise<boolean> {
      const { hasPin } = asRecord((await api.get('/profiles/pin')).data.data);
      requireField(typeof hasPin === 'boolean', 'the state of the PIN');
      return hasPin;
    },
    async verifyPin(pin: string): Promise<boolean> {
      const { valid } = asRecord((await api.post('/profiles/pin/verify', { pin })).data.data);
      requireField(typeof valid === 'boolean', 'a word on the PIN');
      return valid;
    },
    async setPin(pin: string, proof: PinProof = {}, profileId?: string): Promise<void> {
      await api.post('/profiles/pin', { pin, ...proofBody(proof) }, profileHeaders(profileId));
    },
    async removePin(proof: PinProof = {}, profileId?: string): Promise<void> {
      await api.delete('/profiles/pin', { data: proofBody(proof), ...profileHeaders(profileId) });
    },
  };
}

export type PinService = ReturnType<typeof createPinService>;

export const pinService = createPinService(apiClient);
