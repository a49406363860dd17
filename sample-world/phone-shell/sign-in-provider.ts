/** The sign-in provider behind the in-app browser. */
import { createHash, randomUUID } from "node:crypto";
import { GOOGLE_REDIRECT_URI } from "../../src/distribution/phone-app-settings.ts";
import type { GoogleSignInCredential } from "../../src/integrations/native-app/google-oauth.ts";

export const sampleSignInSettings = {
  clientId: "000000000000-sample.apps.googleusercontent.com",
  redirectUri: GOOGLE_REDIRECT_URI,
};

export function createSignInProvider() {
  const requests = new Map<string, URLSearchParams>();
  return {
    /** The visitor agrees on the page at this address; gives the address that leads back. */
    agree(address: string, form: "https" | "scheme" = "https"): string {
      const request = new URL(address).searchParams;
      const code = randomUUID();
      requests.set(code, request);
      const back =
        form === "https" ? request.get("redirect_uri") : "tolvane-oauth://oauth/google/callback";
      return `${back}?${new URLSearchParams({ state: request.get("state") ?? "", code })}`;
    },
    /** Whether the backend would get a token for it; a code is good for one try. */
    redeem({ code, code_verifier, nonce }: GoogleSignInCredential): boolean {
      const request = requests.get(code);
      requests.delete(code);
      const challenge = createHash("sha256").update(code_verifier).digest("base64url");
      return request?.get("code_challenge") === challenge && request.get("nonce") === nonce;
    },
  };
}
