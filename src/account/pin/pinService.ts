import { type ApiClient, apiClient } from '#/core/requests/apiClient';

/** What shows that someone may change the PIN: the PIN itself, or the account's password. */
export interface PinProof {
  currentPin?: string | undefined;
  accountPassword?: string | undefined;
}

const proofBody = ({ currentPin, accountPassword }: PinProof) => ({
  ...(currentPin && { currentPin }),
  ...(accountPassword && { accountPassword }),
});

/** The backend lets no kid's profile change the PIN, so it must hear whose screen this is. */
const spokenFor = (profileId: string | undefined) => (profileId ? { headers: { 'X-Profile-Id': profileId } } : {});

/** The account's one parental PIN, four digits for all of its profiles. */
export function createPinService(api: ApiClient) {
  return {
    async hasPin(): Promise<boolean> {
      const { data } = await api.get<{ hasPin?: unknown }>('/profiles/pin');
      return Boolean(data.data?.hasPin);
    },
    async verifyPin(pin: string): Promise<boolean> {
      const { data } = await api.post<{ valid?: unknown }>('/profiles/pin/verify', { pin });
      return Boolean(data.data?.valid);
    },
    async setPin(pin: string, proof: PinProof = {}, profileId?: string): Promise<void> {
      await api.post('/profiles/pin', { pin, ...proofBody(proof) }, spokenFor(profileId));
    },
    async removePin(proof: PinProof = {}, profileId?: string): Promise<void> {
      await api.delete('/profiles/pin', { data: proofBody(proof), ...spokenFor(profileId) });
    },
  };
}

export type PinService = ReturnType<typeof createPinService>;

export const pinService = createPinService(apiClient);
