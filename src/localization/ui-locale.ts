export { records } from "virtual:ui-records";
