import { returnSignInCode } from "../sign-in-callback.ts";

returnSignInCode(window);
