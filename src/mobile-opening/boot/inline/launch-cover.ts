import { startLaunchCover } from "../launch-cover.ts";
import { takeNativeIntro } from "../native-intro.ts";

takeNativeIntro(window);
startLaunchCover(window);
