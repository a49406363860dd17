import { bindControlSounds } from "../../roam/control-sounds.ts";
import { installGlassLevel } from "../../roam/glass-level.ts";

installGlassLevel(document, window, { adaptive: true });
bindControlSounds(document);
