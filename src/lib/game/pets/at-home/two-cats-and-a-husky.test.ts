import { testHalfAnHour } from "../testing/half-an-hour.ts";

testHalfAnHour("two cats and a husky");
