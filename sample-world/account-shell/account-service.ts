/** What the sample account and the sample server agree on. */
export const SAMPLE_USER_ID = "sample-me";
export const ACCOUNT_HEADER = "x-sample-account";

/** Below the API root: `POST /sample-account/<publication or inspiration box>/<operation>`. */
export const ACCOUNT_COLLECTION = "sample-account";
